import { readFile } from 'node:fs/promises'
import { isText } from '@loomdesk/engine-core/artifacts'
import { isRecord } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { ExportedConversation } from '@loomdesk/ipc/areas/conversationExport'
import { Sanitizer } from './sanitize.ts'

const MAX_EXPORT_BYTES = 50 * 1024 * 1024
const MAX_ARTIFACT_EXPORT_BYTES = 10 * 1024 * 1024

export interface ExportSource {
  sessionId: string
  exportedAt: string
  messages: readonly unknown[]
  manifestPath: string
  artifacts: readonly ExportedArtifact[]
  /** Keys that must not leave the machine. */
  secrets: readonly string[]
}

interface ExportedArtifact {
  artifactId: string
  mimeType: string
  sizeBytes: number
  /** Where its content lies. */
  path: string
}

type BuiltExport = Omit<ExportedConversation, 'filename' | 'mimeType'>

export async function buildExport(source: ExportSource): Promise<BuiltExport> {
  const { sessionId, exportedAt, messages, manifestPath, secrets } = source
  const cleaned = new Sanitizer(secrets)
  // Other programs keep their instructions among the messages.
  const said = messages.filter((message) => !isRecord(message) || message.role !== 'system')
  const transcript = said.map((message) => cleaned.sanitizeValue(message))
  const manifest = new Sanitizer(secrets).sanitizeManifest(await readManifest(manifestPath))
  const artifacts = await exportArtifacts(source.artifacts, cleaned)
  const file = {
    schemaVersion: 1,
    kind: 'loomdesk-session-export',
    exportedAt,
    sessionId,
    manifest,
    transcript,
    artifacts,
  }
  const bytes = Buffer.from(JSON.stringify(file))
  if (bytes.length > MAX_EXPORT_BYTES) throw new Error(`Session export exceeds size limit (${MAX_EXPORT_BYTES} bytes)`)
  return {
    contentBase64: bytes.toString('base64'),
    artifactCount: artifacts.length,
    excludedArtifactCount: artifacts.filter((artifact) => 'excludedReason' in artifact).length,
    excludedPictureCount: cleaned.excludedPictureCount,
  }
}

/** Adds the artifacts. What is no text, or too long, is named without its content: people take along what they can. */
async function exportArtifacts(artifacts: readonly ExportedArtifact[], cleaned: Sanitizer) {
  let room = MAX_EXPORT_BYTES
  const exported = []
  for (const { path, ...facts } of artifacts.toSorted((a, b) => a.artifactId.localeCompare(b.artifactId))) {
    if (!isText(facts.mimeType)) {
      exported.push({ ...facts, excludedReason: 'binary-artifact-not-exportable' })
    } else if (facts.sizeBytes > Math.min(room, MAX_ARTIFACT_EXPORT_BYTES)) {
      exported.push({ ...facts, excludedReason: 'exceeds export size limit' })
    } else {
      const content = cleaned.sanitizeText(await readFile(path, 'utf8'))
      room -= facts.sizeBytes
      exported.push({ ...facts, content })
    }
  }
  return exported
}

/** Reads what the engine notes of a session. One that has never run has nothing. */
async function readManifest(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(path, 'utf8'))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT') || error instanceof SyntaxError) return {}
    throw error
  }
}
