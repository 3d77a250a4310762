import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** What the person tells every agent. */
export const globalInstructions = setting('globalInstructions', { schema: z.string(), default: '', travels: 'value' })

/** Why a file does not count, or only as it was before. */
export interface InstructionProblem {
  /** It leads out of the project, is larger than the limit, has too many beside it, or cannot be read. */
  reason: 'outside' | 'large' | 'many' | 'unreadable'
  /** The limit, or what reading it has met. */
  detail?: string
}

/** A file that tells agents how to work, or would if nothing were wrong with it. */
export interface InstructionSource {
  name: string
  path: string
  /** The project brings it, in place of the person. */
  ofProject: boolean
  disabled: boolean
  problem?: InstructionProblem
}

export interface InstructionListing {
  /** In the order in which agents read them. */
  rules: InstructionSource[]
}

export const instructionsChannels = {
  /** Those of the session's folder and the person's own, which alone are there without a session. */
  'instructions:list': channel(
    { permission: LOCAL, remote: 'local-only' },
    z.strictObject({ sessionId: z.string().min(1).optional() }),
  ).answers<InstructionListing>(),
} satisfies ChannelArea<'instructions'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof instructionsChannels> {}
  interface Settings extends SettingValues<typeof globalInstructions> {}
}
