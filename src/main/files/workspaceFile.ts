import { hash } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { extname } from 'node:path'
import { encodeText } from '@loomdesk/engine-core/files'
import { hasErrorCode, writeFileAtomicPreservingMode } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { FileReading, ImagePreview, TextEncoding } from '@loomdesk/ipc/areas/fs'
import { openJudgedFile } from './openJudgedFile.ts'
import { isBinary, readBeginning, readText } from './textBytes.ts'
import { confinePhysical } from './workspacePath.ts'

/** The largest file that an editor gets. */
const MAX_FILE_BYTES = 10 * 1024 * 1024
/** How much the beginning of a file is, which is more than any screen shows. */
const BEGINNING_BYTES = 16 * 1024
const MAX_PREVIEW_BYTES = 20 * 1024 * 1024

const PREVIEW_MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.avif', 'image/avif'],
  ['.bmp', 'image/bmp'],
  ['.ico', 'image/x-icon'],
  ['.svg', 'image/svg+xml'],
])

const noText: TextEncoding = { name: 'utf-8', bom: false }

export interface ReadOptions {
  /** The first lines are enough. */
  beginning?: boolean
  /** The digest of a file that needs no second reading. */
  known?: string
}

/** Reads a file for the editor. Of one that is too large, it reads the beginning. */
export async function readWorkspaceFile(root: string, path: string, options?: ReadOptions): Promise<FileReading> {
  const { handle, size } = await openWorkspaceFile(root, path)
  await using _ = handle
  return readOpenedFile(handle, size, options)
}

export async function readOpenedFile(
  handle: FileHandle,
  size: number,
  { beginning, known }: ReadOptions = {},
): Promise<FileReading> {
  const bytes = await readBytes(handle, Math.min(size, beginning ? BEGINNING_BYTES : MAX_FILE_BYTES))
  const digest = digestOf(bytes)
  if (digest === known) return { content: '', truncated: false, binary: false, encoding: noText, digest }
  const truncated = size > MAX_FILE_BYTES
  if (bytes.length < size && !isBinary(bytes)) {
    const reading = { content: readBeginning(bytes), truncated, binary: false, encoding: noText, digest }
    return truncated ? reading : { ...reading, isBeginning: true }
  }
  const found = readText(bytes)
  if (!found) return { content: '', truncated: false, binary: true, encoding: noText, digest }
  return { content: found.text, truncated, binary: false, encoding: found.encoding, digest }
}

/** Gives a picture to the page, which loads nothing from the disk. */
export async function readAttachmentPreview(root: string, path: string): Promise<ImagePreview> {
  const mediaType = PREVIEW_MEDIA_TYPES.get(extname(path).toLowerCase())
  if (!mediaType) throw new Error(`"${path}" is not a previewable image`)
  const { handle, size } = await openWorkspaceFile(root, path)
  await using _ = handle
  if (size > MAX_PREVIEW_BYTES) {
    throw new Error(`"${path}" is too large to preview (${size} bytes, limit ${MAX_PREVIEW_BYTES}).`)
  }
  const bytes = await handle.readFile()
  return { dataUrl: `data:${mediaType};base64,${bytes.toString('base64')}`, mediaType, bytes: bytes.length }
}

interface WrittenText {
  content: string
  encoding: TextEncoding
  /** The digest of the file that the text replaces. Null for one that is not there. */
  digest: string | null
}

/** Saves a file, unless somebody else has changed it meanwhile. Answers its new digest. */
export function writeWorkspaceFile(root: string, path: string, { content, encoding, digest }: WrittenText): string {
  const realPath = confinePhysical(root, path)
  const bytes = encode(content, encoding)
  // Synchronous, so that nothing in this process runs between the check and the write.
  const found = existsSync(realPath) ? digestOf(readRegularFile(realPath, path)) : null
  if (found !== digest) {
    throw found === null
      ? localizedError(`"${path}" has been deleted since it was read`, 'files.gone', { path })
      : localizedError(`"${path}" has changed since it was read`, 'files.conflict', { path })
  }
  writeFileAtomicPreservingMode(realPath, bytes)
  return digestOf(bytes)
}

function encode(content: string, { name, bom }: TextEncoding): Buffer {
  try {
    return encodeText({ text: content, bom }, name)
  } catch (error) {
    throw localizedError(
      'The text has characters that the encoding of the file lacks',
      'files.notInEncoding',
      {},
      error,
    )
  }
}

function readRegularFile(realPath: string, path: string): Buffer {
  if (!statSync(realPath).isFile()) throw notFile(path)
  return readFileSync(realPath)
}

async function openWorkspaceFile(root: string, path: string): Promise<{ handle: FileHandle; size: number }> {
  const { handle, stats } = await openJudgedFile(() => confinePhysical(root, path)).catch((error: unknown) => {
    if (!hasErrorCode(error, 'ENOENT', 'ENOTDIR')) throw error
    throw localizedError(`There is no file "${path}"`, 'files.missing', { path }, error)
  })
  if (stats.isFile()) return { handle, size: Number(stats.size) }
  await handle.close()
  throw notFile(path)
}

const notFile = (path: string) => localizedError(`"${path}" is not a file`, 'files.notFile', { path })

async function readBytes(handle: FileHandle, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, 0)
  return buffer.subarray(0, bytesRead)
}

const digestOf = (bytes: Uint8Array) => hash('sha256', bytes)
