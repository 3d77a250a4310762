import type { InstructionProblem } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** What the person tells every agent. */
export const globalInstructions = setting('globalInstructions', { schema: z.string(), default: '', travels: 'value' })

/** A file that tells agents how to work, or would if nothing were wrong with it. */
export interface InstructionSource {
  name: string
  path: string
  /** The project brings it, in place of the person. */
  ofProject: boolean
  /** It comes with the application. */
  managed?: boolean
  disabled: boolean
  problem?: InstructionProblem
}

/** A file with something that people type behind a slash. */
export interface CommandSource extends InstructionSource {
  kind: 'skill' | 'workflow'
  description?: string
  /** Another one of that name counts in its place. */
  hidden: boolean
  /** Whether it can be switched off and on here. What other programs read as well stays as it is. */
  switchable: boolean
}

/** What can be typed behind a slash, besides the application's own commands. */
export interface SkillRow {
  id: string
  description?: string
  disabled?: boolean
}

export interface InstructionListing {
  /** In the order in which agents read them. */
  rules: InstructionSource[]
  commands: CommandSource[]
}

export const instructionsChannels = {
  /** Lists the instructions of the session's folder and the person's own. Without a session there are only the latter. */
  'instructions:list': channel(
    { permission: LOCAL, remote: 'local-only' },
    z.strictObject({ sessionId: z.string().min(1).optional() }),
  ).answers<InstructionListing>(),
} satisfies ChannelArea<'instructions'>

export const skillChannels = {
  /** Lists the skills of a session, of the folder in which one is to begin, or the person's own alone. */
  'skill:list': channel(
    {
      permission: LOCAL,
      remote: ({ sessionId }) => (sessionId === undefined ? ['files:read'] : ofSession('read')({ sessionId })),
    },
    z.strictObject({ sessionId: z.string().min(1).optional(), folder: z.string().min(1).optional() }),
  ).answers<SkillRow[]>(),
  /** Switches a skill off or on, in its own file. */
  'skill:toggle': channel(
    { permission: LOCAL, remote: 'local-only' },
    z.strictObject({ sessionId: z.string().min(1).optional(), path: z.string().min(1), enabled: z.boolean() }),
  ).answers<void>(),
} satisfies ChannelArea<'skill'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof instructionsChannels & typeof skillChannels> {}
  interface Settings extends SettingValues<typeof globalInstructions> {}
}
