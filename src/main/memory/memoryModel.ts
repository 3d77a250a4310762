import type { TokenUse } from '../providers/index.ts'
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
  readAuxiliaryModel: () => ModelPair | undefined
  askOnce: (question: Question & ModelPair & { thinking: false }) => Promise<{ text: string; use: TokenUse }>
  /** Adds to what the session has cost. */
  charge: (sessionId: string, use: TokenUse) => Promise<void>
}

/** Has a model answer on behalf of a session, which pays for it. */
export type AskForSession = (sessionId: string, question: Question, chosen?: ModelPair | null) => Promise<string>

/** Without a chosen model it is the auxiliary one, else the session's own. */
export function createMemoryModel({
  getSession,
  readAuxiliaryModel,
  askOnce,
  charge,
}: MemoryModelNeeds): AskForSession {
  return async (sessionId, question, chosen) => {
    const { providerId = '', modelId = '' } = chosen ?? readAuxiliaryModel() ?? getSession(sessionId)
    const { text, use } = await askOnce({ ...question, providerId, modelId, thinking: false })
    await charge(sessionId, use)
    return text
  }
}
