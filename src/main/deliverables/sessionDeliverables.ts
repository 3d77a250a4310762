import { posix } from 'node:path'
import type { PathScope } from '@loomdesk/engine-core/access'
import { findExtension, type ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { type AgentToolContext, formatError, isFileName } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'
import type { PanelTarget } from '@loomdesk/ipc/areas/artifacts'
import type { WrittenDocument } from '@loomdesk/ipc/areas/documents'
import {
  type DocumentService,
  DocumentServiceError,
  findTargets,
  type OpenLibrary,
  requireAccess,
} from '../documents/index.ts'

export interface DeliverableNeeds {
  artifactStore: Pick<ToolArtifactStore, 'write'>
  documents: Pick<DocumentService, 'open'>
  buildSessionScope(sessionId: string): PathScope
  openInPanel(sessionId: string, target: PanelTarget): void
}

interface Deliverable {
  content: Uint8Array
  mimeType: string
  caption: string
  toolCallId: string
  /** The file that it was before. */
  source?: { name: string; realPath: string }
}

/** Hands over finished files. The session keeps each as it was, and its documents get one that people can go on with. */
export class SessionDeliverables {
  readonly #needs: DeliverableNeeds
  readonly #sessionId: string

  constructor(needs: DeliverableNeeds, sessionId: string) {
    this.#needs = needs
    this.#sessionId = sessionId
  }

  /** Keeps it among the documents for one day. */
  async writeTemporary(name: string, content: Uint8Array, context: AgentToolContext): Promise<WrittenDocument> {
    const library = await this.#openLibrary()
    const fileName = toFileName(name)
    this.#requireAccess(library, fileName, context)
    return library.writeTemporary(fileName, content)
  }

  /** Keeps a file and shows it. One that cannot be shown is kept all the same. */
  async handOver({ source, mimeType, ...deliverable }: Deliverable, context: AgentToolContext) {
    const sessionId = this.#sessionId
    const { documentPath, ...warning } = await this.#show({ ...deliverable, source }, context)
    const kept = await this.#needs.artifactStore.write({
      ...deliverable,
      mimeType: findExtension(mimeType) === undefined ? 'application/octet-stream' : mimeType,
      ...(source && isFileName(source.name) && { filename: source.name }),
      ...(documentPath !== undefined && { documentPath }),
      sessionId,
      ownerId: `session:${sessionId}`,
      presentation: 'attach',
      retention: 'session',
    })
    return { ...kept, ...warning }
  }

  async #show(
    deliverable: Pick<Deliverable, 'caption' | 'content' | 'source'>,
    context: AgentToolContext,
  ): Promise<{ documentPath?: string; panelWarning?: string }> {
    const sessionId = this.#sessionId
    try {
      const path = await this.#publish(deliverable, context)
      this.#needs.openInPanel(sessionId, { kind: 'document', scope: { sessionId }, path, name: posix.basename(path) })
      return { documentPath: path }
    } catch (error) {
      const reason = withoutMark(formatError(error))
      return { panelWarning: `Created, but it could not be opened in the panel: ${reason}` }
    }
  }

  /** Answers the document that people find, which is the file itself where it lies among the documents already. */
  async #publish(
    { caption, content, source }: Pick<Deliverable, 'caption' | 'content' | 'source'>,
    context: AgentToolContext,
  ): Promise<string> {
    const library = await this.#openLibrary()
    const present = source && library.findName(source.realPath)
    if (present !== undefined) return present
    const extension = posix.extname(source?.name ?? '')
    const isNamed = caption.toLowerCase().endsWith(extension.toLowerCase())
    const fileName = toFileName(isNamed ? caption : caption + extension)
    const { name, ext } = posix.parse(fileName)
    for (let number = 1; ; number++) {
      const path = number === 1 ? fileName : `${name} (${number})${ext}`
      this.#requireAccess(library, path, context)
      try {
        return (await library.writeBinary(path, content)).path
      } catch (error) {
        // A document of that name exists. The next free name follows.
        if (!(error instanceof DocumentServiceError && error.code === 'conflict')) throw error
      }
    }
  }

  #openLibrary(): Promise<OpenLibrary> {
    return this.#needs.documents.open({ sessionId: this.#sessionId })
  }

  #requireAccess(library: OpenLibrary, path: string, { sessionId, approvalGranted }: AgentToolContext): void {
    requireAccess(findTargets(library, [path], 'write'), this.#needs.buildSessionScope(sessionId), approvalGranted)
  }
}

const MAX_STEM_BYTES = 150

/** Makes a file's name from a caption, which is a text for people and may hold anything. */
export function toFileName(caption: string): string {
  const { name, ext } = posix.parse(caption.replaceAll(/[\\/<>:"|?*\p{Cc}]+/gu, '-').trim())
  let stem = name
  while (Buffer.byteLength(stem) > MAX_STEM_BYTES) stem = stem.replace(/.$/su, '')
  const fileName = `${stem.trim()}${ext}`
  return isFileName(fileName) ? fileName : `document-${fileName.replace(/[. ]+$/, '')}`
}
