import type { SessionModule } from '../sessions/index.ts'
import { createExternalSessionTools, type ExternalSessionNeeds } from './externalSessionTools.ts'
import { createSessionImportTools, type SessionImportNeeds } from './sessionImportTools.ts'

/** Lets agents work with what people have discussed with other coding agents on this machine. */
export function openExternalSessions(needs: ExternalSessionNeeds & SessionImportNeeds) {
  const sessionModule: SessionModule = {
    tools: (sessionId) => [createSessionImportTools(needs, sessionId), createExternalSessionTools(needs)],
  }
  return { sessionModule }
}
