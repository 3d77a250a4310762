import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** The colours of terminals: the window's own, or those of an old screen. */
export const terminalScheme = setting('terminal.scheme', {
  schema: z.enum(['theme', 'green', 'amber']),
  default: 'theme',
  travels: 'value',
})

const PtyInput = z.strictObject({ ptyId: z.string().min(1) })

const count = z.number().int().min(1).max(10_000)
const PtySize = z.strictObject({ cols: count, rows: count })

/** It goes on while there is no page. */
export interface OpenTerminal {
  ptyId: string
  sessionId: string
  /** What runs in front, as far as it is known. */
  program: string
}

/** A terminal is the machine itself, without any of the questions that agents have to ask. */
const inWindow = { permission: LOCAL, remote: 'local-only' } as const

export const ptyChannels = {
  /** Starts the person's shell in the session's folder, or in a folder inside of it. */
  'pty:spawn': channel(inWindow, PtySize.extend({ sessionId: z.string().min(1), cwd: z.string().optional() })).answers<{
    ptyId: string
  }>(),
  /** Types the text: "\r" is the Enter key. */
  'pty:write': channel(inWindow, PtyInput.extend({ data: z.string() })).answers<void>(),
  'pty:resize': channel(inWindow, PtyInput.extend(PtySize.shape)).answers<void>(),
  /**
   * Asks for the next output. The first call says that the page listens; from then on it answers each "pty-data" event once
   * that is drawn. The program is held meanwhile.
   */
  'pty:ack': channel(inWindow, PtyInput).answers<void>(),
  /** Lists the terminals for a new page, which then shows them. Each begins with its last output once the page listens. */
  'pty:takeOver': channel(inWindow, z.undefined()).answers<OpenTerminal[]>(),
  /** Ends everything that runs in the terminal. */
  'pty:kill': channel(inWindow, PtyInput).answers<void>(),
  /** The names of what runs in the terminals of a session besides its shells. */
  'pty:listRunning': channel({ permission: LOCAL, remote: ofSession('read') }, SessionInput).answers<string[]>(),
} satisfies ChannelArea<'pty'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof ptyChannels> {}
  /** The events of terminals are for the window alone, as their channels are. */
  interface SessionEventPayloads {
    'pty-data': { ptyId: string; data: string }
    /** Another program runs in the foreground now. */
    'pty-program': { ptyId: string; program: string }
    /** The last that is heard of a terminal. */
    'pty-exit': { ptyId: string; exitCode: number }
  }
  interface Settings extends SettingValues<typeof terminalScheme> {}
}
