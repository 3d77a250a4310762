import { findRootSession } from '@loomdesk/engine-shared'
import type { World } from '../world/index.ts'
import type { AgentPlace } from './agentSecrets.ts'

/** Says where an agent uses secrets. One that works for a chat works in the chat's project. */
export function findAgentPlace(
  sessions: Pick<World['sessions'], 'store'>,
  sessionId: string,
  environment?: string,
): AgentPlace {
  return { projectId: sessions.store.rawRecord(findRootSession(sessionId))?.projectId, sessionId, environment }
}
