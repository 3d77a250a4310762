import type { TokenUse } from '@loomdesk/ipc/areas/session'
import type { RememberingSession } from './projectNotes.ts'

interface ModelPair {
  providerId: string
  modelId: string
}

interface Question {
  systemPrompt: string
  userPrompt: string
  timeoutMs?: number
  signal?: AbortSignal | undefined
}

export interface MemoryModelNeeds {
  getSession: (sessionId: string) => RememberingSession
  /** Asks the model that the question names, or one that the person has chosen for such work. */
  askHelper: (
    question: Question & ModelPair & { thinking: false },
    chosen?: ModelPair | null,
  ) => Promise<{ text: string; use: TokenUse }>
  /** Adds to what the session has cost. */
  charge: (sessionId: string, use: TokenUse) => Promise<void>
}

/** Has a model answer on behalf of a session, which pays for it. */
export type AskForSession = (sessionId: string, question: Question, chosen?: ModelPair | null) => Promise<string>

/** Lets the chosen model answer. Without a choice it is the auxiliary one, else the session's own. */
export function createMemoryModel({ getSession, askHelper, charge }: MemoryModelNeeds): AskForSession {
  return async (sessionId, question, chosen) => {
    const { providerId = '', modelId = '' } = getSession(sessionId)
    const { text, use } = await askHelper({ ...question, providerId, modelId, thinking: false }, chosen)
    await charge(sessionId, use)
    return text
  }
}
