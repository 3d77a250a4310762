import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

/**
 * Only web addresses: a link from an agent or a page must not start another program of the machine. The normal form holds
 * no quotes and no line breaks, so it stays one argument of the command that opens the browser.
 */
export const SystemOpenExternalInput = z.strictObject({ url: z.url({ protocol: /^https?$/, normalize: true }) })

/** What the host of the main process can do for an interface. */
export const SystemCapabilities = z.object({
  selectFolderDialog: z.boolean(),
  revealPath: z.boolean(),
  notify: z.boolean(),
  hostKind: z.enum(['desktop', 'headless']),
  embeddedBrowser: z.boolean(),
  resumableAttachmentUpload: z.boolean(),
})
export type SystemCapabilities = z.infer<typeof SystemCapabilities>

/** What can be kept out of new sessions while something goes wrong. */
export const SAFE_MODE_COMPONENTS = ['project', 'plugins'] as const

export interface SafeModeState {
  enabled: boolean
  isolated: (typeof SAFE_MODE_COMPONENTS)[number][]
}

export interface UpdateStatus {
  state: 'unsupported' | 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'error'
  current: string
  /** Null when none is known. */
  latest: string | null
  updateAvailable: boolean
  feedUrl: string
  /** From 0 to 100 while it downloads. */
  percent?: number
  error?: string
}

export const systemChannels = {
  'system:capabilities': channel(LOCAL, z.undefined()).answers<SystemCapabilities>(),
  /** Opens the address in the person's browser. */
  'system:openExternal': channel(LOCAL, SystemOpenExternalInput).answers<void>(),
  /** Opens the system's own dialog, where `selectFolderDialog` says that there is one. */
  'system:selectFolder': channel(LOCAL, z.undefined()).answers<{ canceled: boolean; path?: string }>(),
  'system:safeModeGet': channel(LOCAL, z.undefined()).answers<SafeModeState>(),
  'system:updateStatus': channel(LOCAL, z.undefined()).answers<UpdateStatus>(),
  'system:checkUpdate': channel(LOCAL, z.undefined()).answers<UpdateStatus>(),
  'system:installUpdate': channel(LOCAL, z.undefined()).answers<void>(),
} satisfies ChannelArea<'system'>
