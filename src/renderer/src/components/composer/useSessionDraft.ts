import { useStore } from '../../store/index.ts'
import { draftOf, type SessionDraft } from '../sessions/sessionDrafts.ts'

/** What the person is writing to the session, shared by all who show it. */
export function useSessionDraft(sessionId: string): SessionDraft {
  return useStore(draftOf(sessionId))
}
