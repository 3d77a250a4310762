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

export const systemChannels = {
  'system:capabilities': channel(LOCAL, z.undefined()).answers<SystemCapabilities>(),
  /** Opens the address in the person's browser. */
  'system:openExternal': channel(LOCAL, SystemOpenExternalInput).answers<void>(),
} satisfies ChannelArea<'system'>
