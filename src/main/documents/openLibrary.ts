import { existsSync, lstatSync, mkdirSync, readdirSync, renameSync, rmdirSync, type Stats, statSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { encodeText } from '@loomdesk/engine-core/files'
import { isPathInside } from '@loomdesk/engine-shared'
import { copyNewFile, hasErrorCode } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { DocumentReading, WrittenDocument } from '@loomdesk/ipc/areas/documents'
import type { TextEncoding } from '@loomdesk/ipc/areas/fs'
import { openJudgedFile, readOpenedFile, type ReadOptions, readText } from '../files/index.ts'
import { DocumentServiceError, errorFrom, invalidOperation, missingDocument } from './documentError.ts'
import { documentMimeFor, isBinaryMime } from '../../shared/documents/documentMime.ts'
import {
  type DocumentRoot,
  locateDocument,
  normalizeDocumentPath,
  refuseRoot,
  requireFolder,
  requireOwner,
} from './documentRoot.ts'
import { hashFile } from './hashFile.ts'
import { linkedFolderError } from './linkedFolders.ts'
import { type ListedDocument, listDocuments, type MayRead } from './listDocuments.ts'
import { type SearchHit, searchDocuments } from './searchDocuments.ts'
import { newTemporaryFile } from './temporaryFiles.ts'
import { documentDigest, writeChecked } from './writeChecked.ts'

/** What the page takes at once, and what is read at all of a folder that is only linked. */
export const MAX_PANEL_FILE_BYTES = 100 * 1024 * 1024

export interface LibraryNeeds {
  dataDir: string
  now(): number
  moveToTrash(paths: readonly string[]): Promise<void>
  /** Told the real path of what has changed. */
  onChange(realPath: string): void
}

export interface DocumentPatch {
  /** Offsets in the text as it was read, in UTF-16 units. */
  start: number
  end: number
  text: string
}

interface Expected {
  /** The digest of the file that is replaced. Without it, only a new file is written. */
  expectedDigest?: string | undefined
}

interface SearchOptions {
  limit?: number | undefined
  mayRead?: MayRead
  signal?: AbortSignal | undefined
}

/** The documents of a folder, a project or a session. No operation leaves the library, whatever path it is given. */
export class OpenLibrary {
  readonly root: DocumentRoot
  readonly #needs: LibraryNeeds

  constructor(root: DocumentRoot, needs: LibraryNeeds) {
    this.root = root
    this.#needs = needs
  }

  get isReadOnly(): boolean {
    return this.root.link?.readOnly ?? false
  }

  /** Finds where a document really lies, also one that is not there yet. */
  locate(path: string): string {
    return locateDocument(this.root, normalizeDocumentPath(this.root, path))
  }

  /** The path by which the library knows a file, if it lies in here. */
  findName(realPath: string): string | undefined {
    const root = resolveRealPath(this.root.path)
    return realPath !== root && isPathInside(root, realPath) ? relative(root, realPath).split(sep).join('/') : undefined
  }

  async list(path = '', mayRead?: MayRead): Promise<ListedDocument[]> {
    const folder = normalizeDocumentPath(this.root, path)
    // The folder is created with its first document.
    if (folder === '' && !requireFolder(this.root.path)) return []
    return listDocuments(this.root, folder, mayRead)
  }

  async search(query: string, options: SearchOptions = {}): Promise<SearchHit[]> {
    return searchDocuments(this, query, options)
  }

  /** Reads a document. A text has its own encoding, and one that is too large comes without its end. */
  async read(path: string, options: ReadOptions = {}): Promise<DocumentReading> {
    const { handle, size, name } = await this.#open(path)
    await using _ = handle
    const mime = documentMimeFor(name)
    const reading = await readOpenedFile(handle, size, options)
    const common = { path: name, mime, bytes: size, ...(this.isReadOnly && { isReadOnly: true as const }) }
    if (!reading.binary && !isBinaryMime(mime)) return { ...reading, ...common }
    // The beginning says nothing of the rest. What is larger is not shown, and would take long.
    const digest = size <= MAX_PANEL_FILE_BYTES ? await hashFile(handle) : reading.digest
    return { ...reading, ...common, digest, binary: true, truncated: false, content: '' }
  }

  async readBinary(path: string, { maxBytes = Infinity } = {}) {
    const { handle, size, name } = await this.#open(path, maxBytes)
    await using _ = handle
    const content = await handle.readFile()
    return { path: name, mime: documentMimeFor(name), bytes: size, digest: documentDigest(content), content }
  }

  /** The text is stored in the given encoding, else in that of the file which it replaces, else as UTF-8. */
  write(path: string, text: string, options: Expected & { encoding?: TextEncoding | undefined } = {}) {
    return this.#replace(path, options.expectedDigest, (current) => {
      const encoding = options.encoding ?? (current && readText(current)?.encoding) ?? { name: 'utf-8', bom: false }
      try {
        return encodeText({ text, bom: encoding.bom }, encoding.name)
      } catch (error) {
        const message = `The text has characters that ${encoding.name}, the encoding of the file, lacks`
        throw localizedError(message, 'files.notInEncoding', {}, error)
      }
    })
  }

  writeBinary(path: string, bytes: Uint8Array, { expectedDigest }: Expected = {}): Promise<WrittenDocument> {
    return this.#replace(path, expectedDigest, () => bytes)
  }

  /** Replaces ranges of a text. All offsets refer to it as it is now, and one that is wrong keeps all from being written. */
  async patch(path: string, patches: readonly DocumentPatch[], expected: Expected = {}): Promise<WrittenDocument> {
    const { content, binary, truncated, encoding, digest } = await this.read(path)
    if (binary) {
      const message = `No se puede aplicar un parche a un binario: "${path}"`
      throw invalidOperation(message, 'documentFailures.notText', { path })
    }
    if (truncated) throw invalidOperation(`El documento "${path}" supera el límite de edición`, 'files.tooLarge')
    let text = content
    // From the end on, so that each one finds its place, and none what another one has written.
    let limit = content.length
    for (const { start, end, text: added } of patches.toSorted((a, b) => b.start - a.start || b.end - a.end)) {
      const isInside = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && start <= end
      if (!isInside || end > limit) {
        throw invalidOperation(`Parche fuera de rango en "${path}"`, 'documentFailures.patch', { path })
      }
      text = text.slice(0, start) + added + text.slice(end)
      limit = start
    }
    return this.write(path, text, { encoding, expectedDigest: expected.expectedDigest ?? digest })
  }

  /** Copies a file of the computer into the library. */
  async importFile(sourcePath: string, path: string): Promise<WrittenDocument> {
    if (!isAbsolute(sourcePath)) {
      const message = 'La ruta del adjunto debe ser absoluta'
      throw new DocumentServiceError('invalid_path', message, { key: 'documentFailures.path', params: { path } })
    }
    const { name, realPath } = this.#locateForWriting(path)
    const source = await lstat(sourcePath)
    if (!source.isFile()) throw notFile(sourcePath)
    try {
      if (existsSync(realPath)) throw exists(name)
      mkdirSync(dirname(realPath), { recursive: true })
      await copyNewFile(sourcePath, realPath)
    } catch (error) {
      throw hasErrorCode(error, 'EEXIST') ? exists(name, error) : errorFrom(error, 'adjuntar', name)
    }
    this.#needs.onChange(realPath)
    return { path: name, bytes: statSync(realPath).size, digest: await hashFile(realPath) }
  }

  /** Creates one folder. The one above it must exist. */
  createFolder(path: string): void {
    const { name, realPath } = this.#locateForWriting(path)
    try {
      // The library itself begins with the first thing in it.
      if (dirname(name) === '.') mkdirSync(this.root.path, { recursive: true })
      mkdirSync(realPath)
    } catch (error) {
      throw hasErrorCode(error, 'EEXIST') ? exists(name, error) : errorFrom(error, 'crear', name)
    }
    this.#needs.onChange(realPath)
  }

  move(fromPath: string, toPath: string): void {
    const from = this.#locateEntry(fromPath)
    const to = this.#locateEntry(toPath)
    const target = `${from.name} a ${to.name}`
    try {
      const moved = lstatSync(from.path, { throwIfNoEntry: false })
      if (!moved) throw missingDocument(target)
      const there = lstatSync(to.path, { throwIfNoEntry: false })
      // Where letter case makes no difference, a new spelling names the same file.
      if (there && !isSame(moved, there)) throw exists(to.name)
      mkdirSync(dirname(to.path), { recursive: true })
      renameSync(from.path, to.path)
    } catch (error) {
      throw errorFrom(error, 'mover', target)
    }
    this.#needs.onChange(from.path)
    this.#needs.onChange(to.path)
  }

  /** Moves it to the system's trash. A folder with something in it goes only when that is `recursive`. */
  async remove(path: string, recursive = false): Promise<void> {
    const { name, path: removed } = this.#locateEntry(path)
    try {
      const isFolder = lstatSync(removed).isDirectory()
      const isEmpty = isFolder && readdirSync(removed).length === 0
      if (isFolder && !isEmpty && !recursive) {
        const message = `La carpeta "${name}" no está vacía`
        throw invalidOperation(message, 'documentFailures.notEmpty', { path: name })
      }
      if (isEmpty) rmdirSync(removed)
      else await this.#needs.moveToTrash([removed])
    } catch (error) {
      throw errorFrom(error, 'borrar', name)
    }
    this.#needs.onChange(removed)
  }

  /** Keeps a file for a day, in a folder of its own. */
  async writeTemporary(name: string, bytes: Uint8Array): Promise<WrittenDocument> {
    if (this.root.link) {
      throw localizedError(
        'Los archivos temporales solo se guardan en los documentos propios',
        'documentFailures.temporary',
      )
    }
    requireOwner(this.root)
    mkdirSync(this.root.path, { recursive: true })
    return this.writeBinary(newTemporaryFile(this.root.path, name, this.#needs), bytes)
  }

  async #replace(path: string, expectedDigest: string | undefined, encode: (current?: Buffer) => Uint8Array) {
    const { name } = this.#locateForWriting(path)
    const { dataDir, onChange } = this.#needs
    const locate = () => this.#locateForWriting(path).realPath
    const written = await writeChecked({ dataDir, locate, label: name, expectedDigest, encode })
    onChange(written.realPath)
    return { path: name, bytes: written.bytes, digest: written.digest }
  }

  async #open(path: string, maxBytes = Infinity) {
    const name = normalizeDocumentPath(this.root, path)
    const { handle, stats } = await openJudgedFile(() => locateDocument(this.root, name)).catch((error: unknown) => {
      throw errorFrom(error, 'leer', name)
    })
    const size = Number(stats.size)
    const cap = Math.min(maxBytes, this.root.link ? MAX_PANEL_FILE_BYTES : Infinity)
    if (stats.isFile() && size <= cap) return { handle, size, name }
    await handle.close()
    if (!stats.isFile()) throw notFile(name)
    const message = `"${name}" ocupa ${size} bytes y el máximo es ${cap}`
    throw invalidOperation(message, 'documentFailures.tooLarge', { path: name })
  }

  #locateForWriting(path: string) {
    const name = normalizeDocumentPath(this.root, path)
    const { link } = this.root
    if (this.isReadOnly) throw linkedFolderError('linked_folder_read_only')
    if (link && name === '') {
      throw invalidOperation('No se puede modificar la raíz vinculada', 'documentFailures.root')
    }
    requireOwner(this.root)
    return { name, realPath: locateDocument(this.root, name) }
  }

  /** Finds an entry that is to be moved or deleted. With a link, that is the link itself, and not what it leads to. */
  #locateEntry(path: string) {
    const { name } = this.#locateForWriting(path)
    refuseRoot(name)
    return { name, path: join(locateDocument(this.root, dirname(name)), basename(name)) }
  }
}

const isSame = (a: Stats, b: Stats) => a.dev === b.dev && a.ino === b.ino

function notFile(path: string): DocumentServiceError {
  return invalidOperation(`"${path}" no es un fichero`, 'files.notFile', { path })
}

function exists(path: string, cause?: unknown): DocumentServiceError {
  return new DocumentServiceError('already_exists', `Ya existe "${path}"`, {
    key: 'documentFailures.exists',
    params: { path },
    cause,
  })
}
