import { join } from 'node:path'
import { locateProgram, SpareThread } from '@loomdesk/engine-shared'
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { type ExportedConversation, exportChannels } from '@loomdesk/ipc/areas/conversationExport'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import type { buildExport, ExportSource } from './buildExport.ts'
import { emptyPictures } from './sanitize.ts'

interface Needs extends Pick<ServiceBase, 'dataDir' | 'now'> {
  sessions: SessionManager
  artifactStore: ToolArtifactStore
  listSecrets(): readonly string[]
}

const MAX_WORKING_MS = 60_000

/** Opens the ways in which people take a conversation along. */
export function openExports({ artifactStore, dataDir, listSecrets, now, sessions }: Needs) {
  const thread = new SpareThread(locateProgram('conversationExport', import.meta.url), { maxMemoryMb: 2048 })

  async function exportConversation(sessionId: string): Promise<ExportedConversation> {
    const messages = await sessions.transcripts.readMessages(sessionId)
    const artifacts = await Promise.all(
      (await artifactStore.list(sessionId)).map(async ({ artifactId, mimeType, sizeBytes, sessionId: owner }) => {
        // Called agents keep theirs with the chat, each under an id of its own.
        const { path } = await artifactStore.locate(owner, artifactId)
        return { artifactId, mimeType, sizeBytes, path }
      }),
    )
    const source: ExportSource = {
      sessionId,
      exportedAt: new Date(now()).toISOString(),
      messages: messages.map(emptyPictures),
      manifestPath: join(dataDir, 'sessions', sessionId, `${sessionId}.json`),
      artifacts,
      secrets: listSecrets(),
    }
    const answer = (await thread.run(source, AbortSignal.timeout(MAX_WORKING_MS))) as
      | { result: Awaited<ReturnType<typeof buildExport>> }
      | { error: string }
    if ('error' in answer) throw new Error(answer.error)
    return { filename: `loomdesk-${sessionId}.json`, mimeType: 'application/json', ...answer.result }
  }

  return {
    channels: serve(exportChannels, { 'session:export': ({ sessionId }) => exportConversation(sessionId) }),
  }
}
