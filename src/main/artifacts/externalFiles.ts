/*
 * Lets the window read and write single files that lie outside the documents of a session, once an
 * agent has opened them. The registry gives each file an id per session, and requests name that id
 * and not a path. Every channel goes through open, which finds the file, checks access and hands
 * out a library on its folder together with the file's name. The checks travel with that library
 * as verify, so they run again later and not just at the request.
 */
import { createHash } from 'node:crypto'
import { basename, dirname } from 'node:path'
import { type PathScope, resolveRealPath } from '@loomdesk/engine-core/access'
import { externalFileChannels } from '@loomdesk/ipc/areas/externalFile'
import {
  type DocumentService,
  type OpenLibrary,
  readBytes,
  readSheets,
  readWordPage,
  requireAccess,
  writeSpreadsheet,
} from '../documents/index.ts'
import { serve } from '../ipc/index.ts'
import { revealPath } from '../system/index.ts'
import { documentMimeFor } from '../../shared/documents/documentMime.ts'
import { failure } from './artifactError.ts'
import type { ProtectedStore } from './protectedStores.ts'

/** A file outside of all documents that an agent has opened in its session's panel. */
export interface ExternalFile {
  fileId: string
  /**
   * Identifies the file within its session, and is compared again on each access to notice that
   * the path now leads elsewhere.
   */
  realPath: string
  name: string
  mime: string
  /** The person has agreed to its being read. */
  readApproved: boolean
}

/** Remembers these files until the application ends. */
export class ExternalFileRegistry {
  /**
   * By session, so the same file opened in two sessions has two entries, and consent given in one
   * does not count in the other.
   */
  readonly #sessions = new Map<string, ExternalFile[]>()

  /** Remembers a file. One that is opened again keeps its id, and what the person has agreed to. */
  register(sessionId: string, realPath: string, readApproved: boolean): ExternalFile {
    const files = this.#sessions.get(sessionId) ?? []
    this.#sessions.set(sessionId, files)
    const known = files.find((file) => file.realPath === realPath)
    if (known) {
      // Consent can be gained here but not lost: opening the file again with false leaves an
      // earlier true in place.
      known.readApproved ||= readApproved
      return known
    }
    const name = basename(realPath)
    // The same after a restart, when the window still has what the person has not saved of it.
    const fileId = createHash('sha256').update(`${sessionId}:${realPath}`).digest('hex').slice(0, 32)
    const file = { fileId, realPath, name, mime: documentMimeFor(name), readApproved }
    files.push(file)
    return file
  }

  /**
   * Requests reach a path through here alone, so an id that was not registered for this very
   * session ends in not_found.
   */
  resolve(sessionId: string, fileId: string): ExternalFile {
    const file = this.#sessions.get(sessionId)?.find((known) => known.fileId === fileId)
    if (file) return file
    const message = `external_file_not_open: ${fileId} is not open in session ${sessionId}`
    throw failure('not_found', message, ['notOpen'])
  }

  /**
   * Consent goes with the entries. A file opened again under this session would get the same id,
   * but has to be approved anew.
   */
  forgetSession(sessionId: string): void {
    this.#sessions.delete(sessionId)
  }
}

interface Needs {
  files: ExternalFileRegistry
  documents: Pick<DocumentService, 'openRoot'>
  buildSessionScope(sessionId: string): PathScope
  findProtectedStore(realPath: string): ProtectedStore | undefined
}

type FileRequest = { sessionId: string; fileId: string }

export function serveExternalFiles({ files, documents, buildSessionScope, findProtectedStore }: Needs) {
  /** The file alone, as in a library. What is asked here is asked again whenever the library opens or replaces it. */
  function open({ sessionId, fileId }: FileRequest, kind: 'read' | 'write'): [library: OpenLibrary, name: string] {
    const file = files.resolve(sessionId, fileId)
    const { name, realPath, readApproved } = file
    // The path is resolved first, because the later checks judge realPath and would say nothing
    // about a link that was put in its place since. The scope is built on each run, so that
    // changed permissions count.
    const verify = () => {
      const current = resolveRealPath(realPath)
      if (current !== realPath) throw movedFile(current)
      const scope = buildSessionScope(sessionId)
      requireAccess([{ path: realPath, realPath, kind: 'read' }], scope, readApproved)
      if (kind === 'read') return
      // Consent to reading is left out on purpose here: it does not extend to writing. The
      // protected stores matter for writing alone, so their files can still be read.
      requireAccess([{ path: realPath, realPath, kind: 'write' }], scope)
      const store = findProtectedStore(realPath)
      if (store) throw protectedFile(name, store)
    }
    // Runs once right away, so a refused request fails before a library is opened.
    verify()
    const root = { path: dirname(realPath), holdsArtifacts: false, link: { readOnly: false, verify } }
    return [documents.openRoot(root), name]
  }

  return serve(externalFileChannels, {
    'externalFile:read': async (request) => {
      const [library, name] = open(request, 'read')
      return library.read(name)
    },
    'externalFile:readBinary': async (request) => {
      // Takes the path out of the answer; the window knows the file by its id.
      const { path: _, ...file } = await readBytes(...open(request, 'read'))
      return file
    },
    'externalFile:readWord': async (request) => readWordPage(...open(request, 'read')),
    'externalFile:readSpreadsheet': async (request) => readSheets(...open(request, 'read')),
    'externalFile:write': async ({ content, expectedDigest, ...request }) => {
      const [library, name] = open(request, 'write')
      return library.write(name, content, { expectedDigest })
    },
    'externalFile:writeSpreadsheet': async ({ sheets, expectedDigest, ...request }) => {
      return writeSpreadsheet(...open(request, 'write'), sheets, { expectedDigest })
    },
    'externalFile:reveal': async (request) => {
      // Called for its checks alone. Without it, a file whose access has ended could still be
      // shown.
      open(request, 'read')
      await revealPath(files.resolve(request.sessionId, request.fileId).realPath)
    },
  })
}

function movedFile(realPath: string): Error {
  const message = `The file opened in the panel now points elsewhere (${realPath}); ask the agent to open it again.`
  return failure('conflict', message, ['movedFile'])
}

/**
 * The kind picks the text and also forms the message key, such as "protected.artifacts".
 */
function protectedFile(name: string, { kind }: ProtectedStore): Error {
  const message =
    kind === 'artifacts'
      ? `"${name}" is in an artifacts folder; artifacts are only changed through the artifacts library.`
      : `"${name}" is a Loom design; designs are only changed through the designs library.`
  return failure('invalid_operation', message, [`protected.${kind}`, { name }])
}
