import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { CompactionBoundary } from '@loomdesk/ipc/areas/session'
import { z } from 'zod'

const MAX_BOUNDARIES = 200

/** Notes where the conversations were summed up, in `compactions/<session id>.json`. */
export class CompactionStore {
  readonly #folder: string

  constructor({ dataDir }: { dataDir: string }) {
    this.#folder = join(dataDir, 'compactions')
  }

  /** Oldest first. A damaged file is set aside and raises an error once. */
  list(sessionId: string): CompactionBoundary[] {
    return this.#open(sessionId).read()
  }

  /** Answers what is stored. A compaction that had to be made again is stored once. */
  async append(sessionId: string, boundary: CompactionBoundary): Promise<CompactionBoundary> {
    const isSame = ({ id }: CompactionBoundary) => id === boundary.id
    const stored = await this.#open(sessionId).change((earlier) =>
      earlier.some(isSame) ? earlier : [...earlier, boundary].slice(-MAX_BOUNDARIES),
    )
    return stored.find(isSame) ?? boundary
  }

  /** Removes what came at that time or later. */
  async cut(sessionId: string, time: number): Promise<void> {
    await this.#open(sessionId).change((all) => all.filter(({ createdAt }) => createdAt < time))
  }

  delete(sessionId: string): void {
    rmSync(this.#pathOf(sessionId), { force: true })
  }

  #open(sessionId: string): StoredFile<CompactionBoundary[]> {
    const path = this.#pathOf(sessionId)
    return new StoredFile(path, {
      schema: z.array(CompactionBoundary),
      empty: [],
      onDamage({ error }) {
        throw new Error(`The compactions of session "${sessionId}" could not be read (${path}).`, { cause: error })
      },
    })
  }

  #pathOf(sessionId: string): string {
    return join(this.#folder, `${sessionId}.json`)
  }
}
