import {
  closeSync,
  existsSync,
  fsyncSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  realpathSync,
} from 'node:fs'
import { dirname } from 'node:path'
import {
  createFlushedFile,
  permissionBits,
  removeQuietly,
  replaceFile,
  temporaryPath,
  writeAllSync,
} from './durable.ts'
import { hasErrorCode } from './errorCode.ts'

/**
 * Writes a file of the user's own, which keeps its inode, permissions, hard links and the symbolic
 * links to it. Such a file cannot be replaced in one step. While it is rewritten, the new contents
 * also stand whole in a temporary file beside it, and a failure puts the old ones back.
 */
export function writeFileAtomicPreservingMode(path: string, contents: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true })
  if (!existsSync(path)) {
    replaceFile(path, temporaryPath(path), contents)
    return
  }
  // Without `native`, Node.js resolves ".." in the target of a link as text, and another file would be changed.
  const target = realpathSync.native(path)
  const fd = openSync(target, 'r+')
  try {
    const previous = readFileSync(fd)
    const copy = createCopyBeside(target, contents)
    try {
      overwrite(fd, typeof contents === 'string' ? Buffer.from(contents) : contents)
    } catch (error) {
      try {
        overwrite(fd, previous)
      } catch {
        const whereabouts = copy === undefined ? '' : ` Its new contents are in ${copy}.`
        throw new Error(`${path} could be neither written nor restored.${whereabouts}`, { cause: error })
      }
      if (copy !== undefined) removeQuietly(copy)
      throw error
    }
    if (copy !== undefined) removeQuietly(copy)
  } finally {
    closeSync(fd)
  }
}

function createCopyBeside(target: string, contents: string | Uint8Array): string | undefined {
  const copy = temporaryPath(target)
  try {
    createFlushedFile(copy, contents, permissionBits(target))
    return copy
  } catch (error) {
    // A person may be allowed to change the file but not its folder.
    if (hasErrorCode(error, 'EACCES', 'EPERM')) return undefined
    throw error
  }
}

function overwrite(fd: number, bytes: Uint8Array): void {
  // Not emptied first: the file keeps its room on the disk, so the old contents fit back in.
  writeAllSync(fd, bytes, 0)
  ftruncateSync(fd, bytes.length)
  fsyncSync(fd)
}
