import { statSync } from 'node:fs'
import { relative } from 'node:path'
import { withTimeout } from '@loomdesk/engine-shared'
import type { Diagnostic } from './analysisProtocol.ts'
import { type ErrorNote, ToldErrors } from './toldErrors.ts'

interface Needs {
  findErrors(cwd: string, file: string): Promise<readonly Diagnostic[]>
  onFailure(error: unknown): void
}

interface ChangedFile {
  /** Who has changed it last, and in which folder they work. */
  agentId: string
  cwd: string
  /** When it had been changed by the time it was looked through; 0 when it was gone. */
  modifiedAt?: number
}

/** Looks through the files that the agents of a session change, one after the other, while the agents go on. */
export class ChangedFiles {
  readonly #needs: Needs
  readonly #errors = new ToldErrors()
  readonly #files = new Map<string, ChangedFile>()
  readonly #waiting = new Set<string>()
  #work: Promise<void> | undefined
  /** The running analysis has timed out a caller before, so the next ones do not wait for it. */
  #isSlow = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  add(files: readonly string[], author: Pick<ChangedFile, 'agentId' | 'cwd'>): void {
    for (const file of files) this.#files.set(file, { ...author })
    this.#lookInto(files)
  }

  /** Writes what one agent has to hear, or all together. It waits for files that are still looked through, but not for long. */
  async write({ agentId, maxWaitMs = 0 }: { agentId?: string; maxWaitMs?: number } = {}): Promise<
    ErrorNote | undefined
  > {
    // A person or a command may have changed them since, and mended what was wrong.
    this.#lookInto([...this.#files.keys()].filter((file) => this.#isOutdated(file)))
    if (this.#work && maxWaitMs > 0 && !this.#isSlow) {
      await withTimeout(this.#work, maxWaitMs, 'It takes longer.').catch(() => (this.#isSlow = true))
    }
    const isAbout = (file: string) => agentId === undefined || this.#files.get(file)?.agentId === agentId
    return this.#errors.write(
      (file) => isAbout(file) && !this.#isOutdated(file),
      (file) => relative(this.#files.get(file)?.cwd ?? '', file),
    )
  }

  #lookInto(files: readonly string[]): void {
    for (const file of files) this.#waiting.add(file)
    if (this.#waiting.size > 0) this.#work ??= this.#lookThrough()
  }

  async #lookThrough(): Promise<void> {
    for (const file of this.#waiting) {
      this.#waiting.delete(file)
      try {
        const errors = await this.#findErrors(file)
        // A file that has changed again is analysed once more.
        const { cwd } = this.#files.get(file) ?? {}
        if (cwd !== undefined && !this.#waiting.has(file)) this.#errors.publish(cwd, file, errors)
      } catch (error) {
        this.#needs.onFailure(error)
      }
    }
    this.#work = undefined
    this.#isSlow = false
  }

  async #findErrors(file: string): Promise<readonly Diagnostic[]> {
    const changed = this.#files.get(file)
    if (!changed) return []
    changed.modifiedAt = readModificationTime(file)
    return changed.modifiedAt === 0 ? [] : this.#needs.findErrors(changed.cwd, file)
  }

  #isOutdated(file: string): boolean {
    return this.#files.get(file)?.modifiedAt !== readModificationTime(file)
  }
}

function readModificationTime(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
