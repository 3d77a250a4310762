import { createHash, hash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { type FileHandle, lstat, readFile } from 'node:fs/promises'

const FILES_AT_ONCE = 64
/** From which size on a file is read in pieces. Smaller ones are quicker read in one go. */
const STREAMED_BYTES = 1024 * 1024
const MAX_KEPT = 100_000

/** The digest of a file of any size. */
export async function hashFile(file: string | FileHandle): Promise<string> {
  const digest = createHash('sha256')
  const stream =
    typeof file === 'string' ? createReadStream(file) : file.createReadStream({ start: 0, autoClose: false })
  for await (const chunk of stream) digest.update(chunk as Buffer)
  return digest.digest('hex')
}

/** Remembers the digests of files for as long as their size and their times stay. */
export class FileDigests {
  readonly #known = new Map<string, { state: string; digest: string }>()

  /** Answers the digests in the order of the paths. Nothing for a file that has gone meanwhile. */
  async list(realPaths: readonly string[]): Promise<(string | undefined)[]> {
    const digests: (string | undefined)[] = []
    for (let at = 0; at < realPaths.length; at += FILES_AT_ONCE) {
      const some = realPaths.slice(at, at + FILES_AT_ONCE)
      digests.push(...(await Promise.all(some.map((path) => this.#find(path).catch(() => undefined)))))
    }
    return digests
  }

  async #find(realPath: string): Promise<string> {
    const { dev, ino, size, mtimeNs, ctimeNs } = await lstat(realPath, { bigint: true })
    const state = [dev, ino, size, mtimeNs, ctimeNs].join(' ')
    const known = this.#known.get(realPath)
    if (known?.state === state) return known.digest
    const digest = size < STREAMED_BYTES ? hash('sha256', await readFile(realPath)) : await hashFile(realPath)
    if (this.#known.size >= MAX_KEPT) this.#known.clear()
    this.#known.set(realPath, { state, digest })
    return digest
  }
}
