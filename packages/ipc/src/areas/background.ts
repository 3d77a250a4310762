import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting } from '../setting.ts'

const prefs = {
  /** The agents go on when the window closes, as long as an icon leads back to it. */
  keepRunningOnClose: z.boolean(),
  /** The application starts when the person logs in. */
  openAtLogin: z.boolean(),
}
export const BackgroundPrefs = z.strictObject(prefs)
export type BackgroundPrefs = z.infer<typeof BackgroundPrefs>

export const backgroundPrefs = setting('background', {
  schema: z.unknown().transform((value, context): BackgroundPrefs => {
    const { success, data, error } = z.object(prefs).safeParse(value)
    if (success) return data
    const reason = error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ')
    context.addIssue(`La clave de configuración "background" no son preferencias de segundo plano válidas: ${reason}`)
    return z.NEVER
  }),
  default: { keepRunningOnClose: true, openAtLogin: false },
  changedBy: 'service',
  mustBeValid: true,
})

/** The person has read that the application goes on without its window. */
export const trayNoticeSeen = setting('background.trayNoticeSeen', {
  schema: z.boolean('The setting "background.trayNoticeSeen" must be true or false.'),
  default: false,
  changedBy: 'service',
  mustBeValid: true,
})

/** Where a link from outside leads. */
export interface SessionLink {
  sessionId: string
  /** The chat opens there. */
  messageId?: string
}

const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const backgroundChannels = {
  /** What holds now: people switch the start at login off in the system's settings, too. */
  'system:backgroundPrefs': channel(inWindow, z.undefined()).answers<BackgroundPrefs>(),
  /** Answers what has become of it. */
  'system:setBackgroundPrefs': channel(inWindow, BackgroundPrefs).answers<BackgroundPrefs>(),
  /** Hands the link over that the person has followed last. The next call gets null. */
  'system:takeSessionLink': channel(inWindow, z.undefined()).answers<SessionLink | null>(),
  /** Ends the application, unless agents work and the person then decides otherwise. */
  'system:quit': channel(inWindow, z.undefined()).answers<void>(),
} satisfies ChannelArea<'system'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof backgroundChannels> {}
  interface EventPayloads {
    /** A link waits for the window, which takes it. */
    'session-deep-link': SessionLink
    /** The page is gone with its window. The next one reads how things stand. */
    'window-closed': Record<string, never>
  }
}
