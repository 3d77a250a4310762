import { hash, randomUUID } from 'node:crypto'
import type { ReadStream } from 'node:fs'
import { isFileName } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { type Finding, findingsSchema, type NewFinding, normalizeFindings } from './findings.ts'
import { findExtension } from './mediaTypes.ts'
import { redactText } from './redactText.ts'
import type { SessionFiles } from './sessionFiles.ts'

/** Each includes those before it: what a purge of one removes. */
const retentions = ['session', 'checkpoint', 'archive', 'export'] as const
export type ArtifactRetention = (typeof retentions)[number]

const ARTIFACT_ID = /^art_[A-Za-z\d-]{10,80}$/

const manifestSchema = z.object({
  artifactId: z.string(),
  sessionId: z.string(),
  ownerId: z.string(),
  toolCallId: z.string(),
  sizeBytes: z.number(),
  mimeType: z.string(),
  /** The SHA-256 of the stored content. */
  digest: z.string(),
  redactionState: z.enum(['not-needed', 'redacted']),
  retention: z.enum(retentions),
  createdAt: z.number(),
  caption: z.string().optional(),
  /** As a file to take away, or as something to look at. */
  presentation: z.enum(['attach', 'render']).optional(),
  filename: z.string().optional(),
  findings: findingsSchema.optional(),
  /** Where it was written among the session's documents, which people may have moved since. */
  documentPath: z.string().optional(),
  contentFile: z.string(),
})
export type ToolArtifact = z.infer<typeof manifestSchema>

export interface NewArtifact extends Pick<
  ToolArtifact,
  'caption' | 'documentPath' | 'filename' | 'mimeType' | 'ownerId' | 'presentation' | 'sessionId' | 'toolCallId'
> {
  content: string | Uint8Array
  /** "session" when absent. */
  retention?: ArtifactRetention
  findings?: readonly NewFinding[]
}

interface Needs {
  files: SessionFiles
  /** What must not stand in kept texts. */
  listSecrets(): readonly string[]
  now(): number
  onWritten?(artifact: ToolArtifact): void
}

/** Keeps what tools, agents and services have produced for a session. Only the status of findings changes afterwards. */
export class ToolArtifactStore {
  readonly #needs: Needs
  readonly #writing = new Map<string, Promise<ToolArtifact>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The text as it would be kept. */
  redact(text: string): string {
    return redactText(text, this.#needs.listSecrets()).text
  }

  /** A call that writes twice at the same time has written once. */
  async write(artifact: NewArtifact): Promise<ToolArtifact> {
    const { sessionId, ownerId, toolCallId } = artifact
    const key = JSON.stringify([sessionId, checkId('owner', ownerId), checkId('tool call', toolCallId)])
    const writing = this.#writing.get(key) ?? this.#store(artifact).finally(() => this.#writing.delete(key))
    this.#writing.set(key, writing)
    return writing
  }

  async #store({ content, findings, ...facts }: NewArtifact): Promise<ToolArtifact> {
    const { files, listSecrets, now } = this.#needs
    const mimeType = facts.mimeType.toLowerCase()
    const extension = findExtension(mimeType)
    if (extension === undefined) throw new Error(`Unsupported artifact MIME type: ${mimeType}`)
    // Files are handed out under their names, so these have to be names on every system.
    if (facts.filename !== undefined && !isFileName(facts.filename)) throw new Error('Invalid artifact filename.')
    const stored = typeof content === 'string' ? redactText(content, listSecrets()) : undefined
    const bytes = typeof content === 'string' ? Buffer.from(stored?.text ?? content) : content
    const artifactId = `art_${randomUUID()}`
    const manifest: ToolArtifact = {
      retention: 'session',
      ...facts,
      artifactId,
      mimeType,
      sizeBytes: bytes.length,
      digest: hash('sha256', bytes),
      redactionState: stored?.isRedacted ? 'redacted' : 'not-needed',
      createdAt: now(),
      ...(findings && { findings: normalizeFindings(findings) }),
      // The manifest itself is "<id>.json".
      contentFile: `${artifactId}.${extension === 'json' ? 'content.json' : extension}`,
    }
    await files.change(facts.sessionId, () => files.add(artifactId, manifest, bytes))
    this.#needs.onWritten?.(manifest)
    return manifest
  }

  async open(
    sessionId: string,
    ownerId: string,
    artifactId: string,
  ): Promise<{ preview: ToolArtifact; stream: ReadStream }> {
    const preview = await this.#requireOwned(sessionId, ownerId, artifactId)
    return { preview, stream: await this.#needs.files.openContent(artifactId, preview) }
  }

  /** For the agent of the session, which may read whatever is kept there. */
  async locate(sessionId: string, artifactId: string): Promise<{ preview: ToolArtifact; path: string }> {
    const preview = await this.#require(sessionId, artifactId)
    return { preview, path: await this.#needs.files.locateContent(artifactId, preview) }
  }

  async remove(sessionId: string, ownerId: string, artifactId: string): Promise<void> {
    await this.#needs.files.remove(artifactId, await this.#requireOwned(sessionId, ownerId, artifactId))
  }

  async updateFinding(
    sessionId: string,
    ownerId: string,
    artifactId: string,
    { file, line, summary }: Pick<Finding, 'file' | 'line' | 'summary'>,
    status: string,
  ): Promise<ToolArtifact> {
    const { files } = this.#needs
    return files.change(sessionId, async () => {
      const { findings = [], ...manifest } = await this.#requireOwned(sessionId, ownerId, artifactId)
      const index = findings.findIndex((one) => one.file === file && one.line === line && one.summary === summary)
      const finding = findings[index]
      if (!finding) throw new Error('Finding not found')
      const changed = { ...manifest, findings: findings.with(index, { ...finding, status }) }
      files.writeManifest(artifactId, changed)
      return changed
    })
  }

  async list(sessionId: string): Promise<ToolArtifact[]> {
    return [...(await this.#needs.files.listManifests(sessionId, ARTIFACT_ID, manifestSchema)).values()]
  }

  /** Removes the artifacts whose retention ends at the boundary or before, and answers how many. */
  async purge(sessionId: string, boundary: ArtifactRetention): Promise<number> {
    const last = retentions.indexOf(boundary)
    const outdated = (await this.list(sessionId)).filter(({ retention }) => retentions.indexOf(retention) <= last)
    for (const artifact of outdated) await this.#needs.files.remove(artifact.artifactId, artifact)
    return outdated.length
  }

  async #requireOwned(sessionId: string, ownerId: string, artifactId: string): Promise<ToolArtifact> {
    const artifact = await this.#require(sessionId, artifactId)
    if (artifact.ownerId !== ownerId) throw new Error('Artifact ownership violation')
    return artifact
  }

  async #require(sessionId: string, artifactId: string): Promise<ToolArtifact> {
    if (!ARTIFACT_ID.test(artifactId)) throw new Error('Invalid artifact id')
    const artifact = await this.#needs.files.readManifest(sessionId, artifactId, manifestSchema)
    if (!artifact) throw new Error('Artifact not found')
    if (artifact.sessionId !== sessionId) throw new Error('Artifact ownership violation')
    return artifact
  }
}

/** Services choose the forms of their ids, and model providers those of their calls. */
function checkId(kind: string, id: string): string {
  if (id.trim() === '' || id.length > 1_000) throw new Error(`Invalid artifact ${kind} id`)
  return id
}
