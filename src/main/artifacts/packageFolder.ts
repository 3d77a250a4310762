import { lstatSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { UnreadablePackage } from '@loomdesk/ipc/areas/artifacts'
import { documentDigest } from '../documents/index.ts'
import { openJudgedFile } from '../files/index.ts'
import { failure, ioFailure } from './artifactError.ts'
import { PACKAGE_LIMITS } from './packages.ts'

const FILES_AT_ONCE = 16

/** A package as it lies on the disk. */
export interface PackageFile {
  path: string
  fileName: string
  bytes: number
  /** ISO 8601. */
  modifiedAt: string
  digest: string
}

export interface ListedPackage<Facts> extends PackageFile {
  /** What a listing needs of its contents. */
  facts: Facts
}

interface PackageKind<Facts> {
  extension: string
  /** The name of such a folder in messages. */
  folderName: string
  read(bytes: Uint8Array, fileName: string): Promise<Facts>
}

interface Known<Facts> {
  state: string
  listed: ListedPackage<Facts>
}

/** Lists folders of packages, of which it reads only those that have changed since. */
export class PackageFolders<Facts> {
  readonly #kind: PackageKind<Facts>
  readonly #known = new Map<string, Map<string, Known<Facts>>>()

  constructor(kind: PackageKind<Facts>) {
    this.#kind = kind
  }

  async list(folder: string): Promise<{ packages: ListedPackage<Facts>[]; invalid: UnreadablePackage[] }> {
    const before = this.#known.get(folder)
    const now = new Map<string, Known<Facts>>()
    const changed: string[] = []
    for (const fileName of await this.#listNames(folder)) {
      const known = before?.get(fileName)
      if (known && known.state === stateOf(join(folder, fileName))) now.set(fileName, known)
      else changed.push(fileName)
    }
    const invalid: UnreadablePackage[] = []
    for (let at = 0; at < changed.length; at += FILES_AT_ONCE) {
      const some = changed.slice(at, at + FILES_AT_ONCE).map(async (fileName) => {
        try {
          now.set(fileName, await this.#read(join(folder, fileName)))
        } catch (error) {
          // The file may have been deleted since the folder was read.
          if (!hasErrorCode(error, 'ENOENT')) invalid.push({ fileName, error: formatError(error) })
        }
      })
      await Promise.all(some)
    }
    if (now.size > 0) this.#known.set(folder, now)
    else this.#known.delete(folder)
    return { packages: [...now.values()].map(({ listed }) => listed), invalid }
  }

  async #listNames(folder: string): Promise<string[]> {
    try {
      const names = await readdir(folder)
      return names.filter((name) => name.toLowerCase().endsWith(this.#kind.extension)).toSorted()
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return []
      throw ioFailure('leer', `${this.#kind.folderName} `, folder, error)
    }
  }

  async #read(path: string): Promise<Known<Facts>> {
    // Looked at first: what is written meanwhile is read once more the next time.
    const state = stateOf(path) ?? ''
    const { content, ...file } = await readPackageFile(path)
    return { state, listed: { ...file, facts: await this.#kind.read(content, file.fileName) } }
  }
}

/** Tells the versions of a file apart, even when they were written within one tick of the clock. */
function stateOf(path: string): string | undefined {
  const stats = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  return stats && [stats.dev, stats.ino, stats.size, stats.mtimeNs, stats.ctimeNs].join(' ')
}

/** Reads the bytes of a package. A link is refused, whatever it leads to. */
export async function readPackageFile(path: string): Promise<PackageFile & { content: Buffer }> {
  const fileName = basename(path)
  try {
    const { handle, stats } = await openJudgedFile(() => path)
    await using _ = handle
    if (!stats.isFile()) throw notFile(fileName)
    const bytes = Number(stats.size)
    const { maxPackageBytes } = PACKAGE_LIMITS
    if (bytes > maxPackageBytes) {
      const message = `"${fileName}" ocupa ${bytes} bytes y el máximo es ${maxPackageBytes}`
      throw failure('invalid_operation', message, ['tooLarge', { name: fileName }])
    }
    const content = await handle.readFile()
    return { path, fileName, bytes, modifiedAt: stats.mtime.toISOString(), digest: documentDigest(content), content }
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) throw error
    // A link, or on some systems a folder.
    if (hasErrorCode(error, 'ELOOP', 'EISDIR')) throw notFile(fileName)
    throw ioFailure('leer', '', fileName, error)
  }
}

export function notFile(name: string): Error {
  return failure('invalid_operation', `"${name}" no es un fichero normal`, ['notFile', { name }])
}
