import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

/** A question of an agent whose turn waits for the answer. */
export interface AgentQuestion {
  questionId: string
  question: string
  options: string[]
  /** Any answer counts, not only one of the options. */
  allowFreeText: boolean
  notes?: string
  /** How long the question stands. Absent when it never expires. */
  timeoutMs?: number
}

export const QuestionResolveInput = z.strictObject({
  questionId: z.string().min(1),
  answer: z.string(),
  /** The session that the person believes to answer. Another one's question stays open. */
  sessionId: z.string().min(1).optional(),
})
export type QuestionAnswer = z.infer<typeof QuestionResolveInput>

export const questionChannels = {
  'question:resolve': channel({ permission: LOCAL }, QuestionResolveInput).answers<void>(),
} satisfies ChannelArea<'question'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof questionChannels> {}
  interface EventPayloads {
    'question-asked': AgentQuestion & { sessionId: string }
    /** Somebody answered, or the agent no longer waits. */
    'question-resolved': { questionId: string; sessionId: string }
    /** Nobody answered in time. */
    'question-expired': { questionId: string; sessionId: string }
  }
}
