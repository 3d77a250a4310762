import { readFile } from 'node:fs/promises'
import { posix } from 'node:path'
import { findExtension, type ToolArtifact, type ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { localizedError } from '@loomdesk/ipc'
import type { SessionDeliverable } from '@loomdesk/ipc/areas/deliverables'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'
import { toFileName } from './sessionDeliverables.ts'

type Store = Pick<ToolArtifactStore, 'list' | 'locate'>

/** Lists what tools have kept for the person and stands nowhere else, the newest first. */
export async function listDeliverables(store: Store, sessionId: string): Promise<SessionDeliverable[]> {
  return (await store.list(sessionId))
    .filter(({ presentation, documentPath }) => presentation !== undefined && documentPath === undefined)
    .toSorted((a, b) => b.createdAt - a.createdAt)
    .map(describe)
}

export async function openDeliverable(store: Store, sessionId: string, artifactId: string) {
  // The agents that a session has called keep theirs with it, each under an id of its own.
  const kept = (await store.list(sessionId)).find((artifact) => artifact.artifactId === artifactId)
  if (!kept) throw localizedError('Artifact not found', 'artifactFailures.noArtifact')
  const { path } = await store.locate(kept.sessionId, artifactId)
  return { contentBase64: await readFile(path, 'base64'), preview: describe(kept) }
}

function describe(artifact: ToolArtifact): SessionDeliverable {
  const { artifactId, mimeType, sizeBytes, digest, createdAt } = artifact
  return { artifactId, name: nameArtifact(artifact), mimeType, sizeBytes, digest, createdAt }
}

/** Names a file as people would save it. */
export function nameArtifact({ artifactId, caption = artifactId, filename, mimeType }: ToolArtifact): string {
  return filename ?? toName(caption, mimeType)
}

/** Evidence is called "verify/<run>/steps.json", and other captions have no extension. */
function toName(caption: string, mimeType: string): string {
  const name = toFileName(caption.replace(/^verify\/[^/]+\//, ''))
  const isNamed = posix.extname(name) !== '' && documentMimeFor(name) === mimeType
  return isNamed ? name : `${name}.${findExtension(mimeType)}`
}
