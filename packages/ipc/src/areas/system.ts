import { z } from 'zod'
import { clampUiZoom, UI_ZOOM } from '../constants/zoom.ts'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/**
 * Only web addresses: a link from an agent or a page must not start another program of the machine. The normal form holds
 * no quotes and no line breaks, so it stays one argument of the command that opens the browser.
 */
export const SystemOpenExternalInput = z.strictObject({ url: z.url({ protocol: /^https?$/, normalize: true }) })

export const SystemSaveFileInput = z.strictObject({
  defaultName: z.string().min(1),
  contentsBase64: z.base64(),
  /** The kinds of file that fit. The first one gives its ending to a name without any. */
  filters: z.array(z.strictObject({ name: z.string(), extensions: z.array(z.string().min(1)) })).optional(),
})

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

/** What can be kept away from agents while something goes wrong. */
export const SAFE_MODE_COMPONENTS = ['project', 'plugins'] as const

const undeclaredSafeMode = 'support.safeMode must declare enabled and isolated'

const SafeModeState = z
  .object(
    {
      enabled: z.boolean(undeclaredSafeMode),
      isolated: z
        .array(
          z.enum(SAFE_MODE_COMPONENTS, { error: ({ input }) => `Unknown safe-mode component: ${String(input)}` }),
          undeclaredSafeMode,
        )
        .transform((components) => [...new Set(components)]),
    },
    'support.safeMode must be an object',
  )
  .refine(
    ({ enabled, isolated }) => enabled || isolated.length === 0,
    'Disabled safe mode cannot retain isolated components',
  )
export type SafeModeState = z.infer<typeof SafeModeState>

/** Which contributions reach no agent. */
export const safeMode = setting('support.safeMode', {
  schema: SafeModeState,
  default: { enabled: false, isolated: [] },
  changedBy: 'service',
  mustBeValid: true,
})

/** Chosen at the first start, after the system's. */
export const language = setting('language', { schema: z.enum(['en', 'es']), travels: 'value' })

const wrongZoom = `Invalid UI zoom factor: expected a number between ${UI_ZOOM.min} and ${UI_ZOOM.max}`

export const uiZoom = setting('ui.zoom', {
  schema: z.number(wrongZoom).min(UI_ZOOM.min, wrongZoom).max(UI_ZOOM.max, wrongZoom).transform(clampUiZoom),
  default: 1,
  mend: (stored) => (typeof stored === 'number' && Number.isFinite(stored) ? clampUiZoom(stored) : undefined),
})

/** Counts from the next start. */
export const logLevel = setting('logLevel', { schema: z.enum(['debug', 'info', 'warn', 'error']), default: 'info' })

/** Where new versions are found. Nowhere, unless somebody says so. */
export const updateFeedUrl = setting('updates.feedUrl', { schema: z.string() })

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

export type DoctorCheckId =
  | 'runtime'
  | 'git'
  | 'git-lfs'
  | 'auth'
  | 'providers'
  | 'tools'
  | 'mcp'
  | 'ports'
  | 'safe-mode'
  | 'large-repository'

/** What helps against a problem. */
export type DoctorAction =
  | 'openAccountSettings'
  | 'openProviderSettings'
  | 'openMcpSettings'
  | 'repairToolCatalog'
  | 'checkLoopbackPolicy'
  | 'turnOffSafeMode'
  | 'installGit'
  | 'installGitLfs'

/** How one thing stands that the application needs. */
export interface DoctorCheck {
  id: DoctorCheckId
  /** What this machine does not have, and what works without it, is "unsupported". */
  state: 'ok' | 'error' | 'unsupported'
  /** A few words that may carry a translation. */
  detail: string
  action?: DoctorAction
}

const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const systemChannels = {
  'system:capabilities': channel(
    { permission: LOCAL, remote: 'host:capabilities' },
    z.undefined(),
  ).answers<SystemCapabilities>(),
  /** Opens the address in the person's browser. */
  'system:openExternal': channel(inWindow, SystemOpenExternalInput).answers<void>(),
  /** Shows a file in the system's file manager, where `revealPath` says that there is one. */
  'system:revealPath': channel(inWindow, z.strictObject({ path: z.string().min(1) })).answers<void>(),
  /** Opens the system's own dialog, where `selectFolderDialog` says that there is one. */
  'system:selectFolder': channel(inWindow, z.undefined()).answers<{
    canceled: boolean
    path?: string
  }>(),
  /** Has the person choose in the system's own dialog where a file is saved, and answers where that is. */
  'system:saveFile': channel(inWindow, SystemSaveFileInput).answers<{ canceled: boolean; path?: string }>(),
  'system:safeModeGet': channel(
    { permission: LOCAL, remote: 'diagnostics:read' },
    z.undefined(),
  ).answers<SafeModeState>(),
  /** Counts from the next turn of each session on. Answers what is stored. */
  'system:safeModeSet': channel(inWindow, SafeModeState).answers<SafeModeState>(),
  /** Looks at what the application needs, and changes nothing. */
  'system:doctor': channel({ permission: LOCAL, remote: 'diagnostics:read' }, z.undefined()).answers<DoctorCheck[]>(),
  'system:updateStatus': channel(inWindow, z.undefined()).answers<UpdateStatus>(),
  'system:checkUpdate': channel(inWindow, z.undefined()).answers<UpdateStatus>(),
  'system:installUpdate': channel(inWindow, z.undefined()).answers<void>(),
} satisfies ChannelArea<'system'>

declare module '../contract.ts' {
  interface EventPayloads {
    /** Something has failed that nobody waited for. Only the first such failure is told. */
    'application-failure': { error: string }
    'update-status': UpdateStatus
  }
  interface ChannelContracts extends Contracts<typeof systemChannels> {}
  interface Settings extends SettingValues<typeof language | typeof logLevel | typeof uiZoom> {}
}
