import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { CompactionBoundary } from '@loomdesk/ipc/areas/session'

const MAX_BOUNDARIES = 200

/** Where the conversations were summed up, in `compactions/<session id>.json`. */
export class CompactionStore {
  readonly #folder: string

  constructor({ dataDir }: { dataDir: string }) {
    this.#folder = join(dataDir, 'compactions')
  }

  /** Oldest first. A damaged file is set aside and raises an error once. */
  list(sessionId: string): CompactionBoundary[] {
    const path = this.#pathOf(sessionId)
    const entries = readJsonFile(path, {
      fallback: [],
      onCorrupt({ error }) {
        throw new Error(`The compactions of session "${sessionId}" could not be read (${path}).`, { cause: error })
      },
    })
    if (!Array.isArray(entries)) return []
    return entries.flatMap((entry) => CompactionBoundary.safeParse(entry).data ?? [])
  }

  /** Answers what is stored. A compaction that had to be made again is stored once. */
  async append(sessionId: string, boundary: CompactionBoundary): Promise<CompactionBoundary> {
    const path = this.#pathOf(sessionId)
    return withFileLock(path, () => {
      const earlier = this.list(sessionId)
      const same = earlier.find(({ id }) => id === boundary.id)
      if (same) return same
      writeJsonAtomic(path, [...earlier, boundary].slice(-MAX_BOUNDARIES))
      return boundary
    })
  }

  /** Removes what came at that time or later. */
  async cut(sessionId: string, time: number): Promise<void> {
    const path = this.#pathOf(sessionId)
    await withFileLock(path, () => {
      const all = this.list(sessionId)
      const earlier = all.filter(({ createdAt }) => createdAt < time)
      if (earlier.length < all.length) writeJsonAtomic(path, earlier)
    })
  }

  delete(sessionId: string): void {
    rmSync(this.#pathOf(sessionId), { force: true })
  }

  #pathOf(sessionId: string): string {
    return join(this.#folder, `${sessionId}.json`)
  }
}
