import { z } from 'zod'
import { channel, type ChannelArea } from '../contract.ts'

/** A question that was asked beside a conversation, in a session of its own. */
export interface SideQuestion {
  question: string
  parentSessionId: string
  /** What its agent has said last. */
  reply: string
}

export type SideQuestionEnd = 'completed' | 'failed'

/** What comes back to the conversation, as its line holds it in JSON. */
export interface SideQuestionResult {
  kind: 'side-question-result'
  resultId: string
  childSessionId: string
  parentSessionId: string
  /** The message on which the question hangs. */
  anchorMessageId: string
  status: SideQuestionEnd
  answer?: string
  /** Why there is no answer. */
  error?: string
  /** As ISO 8601. */
  completedAt: string
  question: string
}

const ChildInput = z.strictObject({ childSessionId: z.string().min(1) })

export const sideQuestionChannels = {
  /** Asks at once. The agent reads the latest messages of the conversation, and changes nothing. */
  'sideQuestion:create': channel(
    { permission: 'project:launch' },
    z.strictObject({
      parentSessionId: z.string().min(1),
      question: z.string().trim().min(1).max(20_000),
      contextMessages: z.int().min(0).max(100),
    }),
  ).answers<{ childSessionId: string; forkId: string }>(),
  /** Answers null for a session that is no side question. */
  'sideQuestion:read': channel({ permission: 'project:launch' }, ChildInput).answers<SideQuestion | null>(),
  /** Hands an answer to the conversation beside which the question was asked, or says why there is none. */
  'sideQuestion:complete': channel(
    { permission: 'project:launch' },
    z.discriminatedUnion('status', [
      ChildInput.extend({ status: z.literal('completed'), answer: z.string().trim().min(1) }),
      ChildInput.extend({ status: z.literal('failed'), error: z.string().trim().min(1) }),
    ]),
  ).answers<void>(),
} satisfies ChannelArea<'sideQuestion'>

declare module './session.ts' {
  interface SessionMarks {
    /** It answers a question that was asked beside another session. */
    sideQuestion?: true
  }
}
declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof sideQuestionChannels> {}
}
