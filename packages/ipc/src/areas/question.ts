import { z } from 'zod'
import { channel, LOCAL, ofSession, type ChannelArea } from '../contract.ts'

/** A question of an agent whose turn waits for the answer. */
export interface AgentQuestion {
  questionId: string
  /** Set when a sub-agent asks: where it works, as its task says. */
  agentSessionId?: string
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
  /** The session whose chat shows the question. Another one's stays open. */
  sessionId: z.string().min(1),
})
export type QuestionAnswer = z.infer<typeof QuestionResolveInput>

export const questionChannels = {
  'question:resolve': channel({ permission: LOCAL, remote: ofSession('send') }, QuestionResolveInput).answers<void>(),
} satisfies ChannelArea<'question'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof questionChannels> {}
  interface SessionEventPayloads {
    'question-asked': AgentQuestion & { sessionId: string }
    /** Somebody answered, or the agent no longer waits. */
    'question-resolved': { questionId: string; sessionId: string }
    /** Nobody answered in time. */
    'question-expired': { questionId: string; sessionId: string }
  }
}
