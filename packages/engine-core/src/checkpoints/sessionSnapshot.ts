/*
 * Turns a flat session record, with optional messages and usage, into the nested snapshot of a
 * session. Metadata is cloned first, and both the snapshot's own metadata and its checkpoint view
 * come from that clone.
 */
import {
  type CoreSessionSnapshot,
  type ProviderMessage,
  type SnapshotUsage,
  withoutUndefined,
} from '@loomdesk/engine-shared'
import type { EngineSessionRecord } from '../sessions/index.ts'
import { readCheckpointSnapshot } from './checkpointReaders.ts'

interface SnapshotInput {
  session: EngineSessionRecord
  messages?: readonly ProviderMessage[]
  usage?: SnapshotUsage
  aggregateUsage?: SnapshotUsage
}

/** Later changes of the session leave the snapshot as it is. */
export function createCoreSessionSnapshot(input: SnapshotInput): CoreSessionSnapshot {
  const { session, messages, usage, aggregateUsage } = input
  const { sessionId, source, status, interactive, enableTools, enableSpawn, enableSquads, isSubagent } = session
  const { parentSessionId, parentAgentId, agentId, conversationId, squadName, messagesPath } = session
  // Metadata can nest, so a spread would still share its inner objects with the session. Absent
  // metadata stays absent.
  const metadata = session.metadata && structuredClone(session.metadata)
  // Keys without a value are dropped, so a missing squad, prompt or usage leaves no key. `endedAt`
  // and `exitCode` become null instead and therefore stay, and an exit code of 0 is kept. Messages
  // and usage are copied one level deep; objects nested in them remain shared with the input.
  return withoutUndefined({
    version: 1,
    sessionId,
    source,
    status,
    createdAt: session.startedAt,
    updatedAt: session.updatedAt,
    endedAt: session.endedAt ?? null,
    exitCode: session.exitCode ?? null,
    interactive,
    workspace: { cwd: session.cwd, root: session.workspaceRoot },
    model: { providerId: session.provider, modelId: session.model },
    capabilities: { enableTools, enableSpawn, enableSquads },
    lineage: { ...withoutUndefined({ parentSessionId, parentAgentId, agentId, conversationId }), isSubagent },
    squad: squadName ? { name: squadName } : undefined,
    prompt: session.prompt || undefined,
    metadata,
    artifacts: messagesPath ? { messagesPath } : undefined,
    messages: messages?.map((message) => ({ ...message })),
    usage: usage && { ...usage },
    aggregateUsage: aggregateUsage && { ...aggregateUsage },
    checkpoint: readCheckpointSnapshot(metadata),
  })
}
