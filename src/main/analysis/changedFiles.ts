import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import { withTimeout } from '@loomdesk/engine-shared'
import type { Diagnostic } from './analysisProtocol.ts'
import { type ErrorNote, ToldErrors } from './toldErrors.ts'

interface Needs {
  findErrors(cwd: string, file: string): Promise<readonly Diagnostic[]>
  onFailure(error: unknown): void
}

/** Looks through the files that the agents of a session change, one after the other, while the agents go on. */
export class ChangedFiles {
  readonly #needs: Needs
  readonly #errors = new ToldErrors()
  /** Who has changed a file last, and in which folder they work. */
  readonly #authors = new Map<string, { agentId: string; cwd: string }>()
  readonly #waiting = new Set<string>()
  #work: Promise<void> | undefined
  /** Somebody has waited in vain already. */
  #isSlow = false

  constructor(needs: Needs) {
    this.#needs = needs
  }

  add(files: readonly string[], author: { agentId: string; cwd: string }): void {
    for (const file of files) {
      this.#authors.set(file, author)
      this.#waiting.add(file)
    }
    this.#work ??= this.#lookThrough()
  }

  /** Writes what one agent has to hear, or all together. It waits for files that are still looked through, but not for long. */
  async write({ agentId, maxWaitMs = 0 }: { agentId?: string; maxWaitMs?: number } = {}): Promise<
    ErrorNote | undefined
  > {
    if (this.#work && maxWaitMs > 0 && !this.#isSlow) {
      await withTimeout(this.#work, maxWaitMs, 'It takes longer.').catch(() => (this.#isSlow = true))
    }
    return this.#errors.write(
      (file) => agentId === undefined || this.#authors.get(file)?.agentId === agentId,
      (file) => relative(this.#authors.get(file)?.cwd ?? '', file),
    )
  }

  async #lookThrough(): Promise<void> {
    for (const file of this.#waiting) {
      this.#waiting.delete(file)
      try {
        const errors = await this.#findErrors(file)
        // It may have changed again, and comes once more then.
        if (!this.#waiting.has(file)) this.#errors.publish(file, errors)
      } catch (error) {
        this.#needs.onFailure(error)
      }
    }
    this.#work = undefined
    this.#isSlow = false
  }

  async #findErrors(file: string): Promise<readonly Diagnostic[]> {
    const { cwd = '' } = this.#authors.get(file) ?? {}
    return existsSync(file) ? this.#needs.findErrors(cwd, file) : []
  }
}
