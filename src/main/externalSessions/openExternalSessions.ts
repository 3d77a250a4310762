import type { SessionModule } from '../sessions/index.ts'
import { createSessionImportTools, type SessionImportNeeds } from './sessionImportTools.ts'

/** Lets agents work with what people have discussed with other coding agents on this machine. */
export function openExternalSessions(needs: SessionImportNeeds) {
  const sessionModule: SessionModule = {
    tools: (sessionId) => createSessionImportTools(needs, sessionId),
  }
  return { sessionModule }
}
