import type { Logger } from '../platform/index.ts'

export type SetPendingApproval = (sessionId: string, pending: boolean) => void

/** A session waits for a person as long as anything of it is open, be it an approval or a question. */
export class WaitingSessions {
  readonly #openCounts = new Map<string, number>()
  readonly #setPendingApproval: SetPendingApproval

  readonly #log: Pick<Logger, 'warn'>

  constructor(setPendingApproval: SetPendingApproval, log: Pick<Logger, 'warn'>) {
    this.#log = log
    this.#setPendingApproval = setPendingApproval
  }

  /** When it throws, the session does not wait, and the caller opens nothing. */
  begin(sessionId: string): void {
    this.#setPendingApproval(sessionId, true)
    this.#openCounts.set(sessionId, (this.#openCounts.get(sessionId) ?? 0) + 1)
  }

  /** Never throws: whoever waited has been answered already. */
  end(sessionId: string): void {
    const left = (this.#openCounts.get(sessionId) ?? 0) - 1
    if (left > 0) {
      this.#openCounts.set(sessionId, left)
      return
    }
    this.#openCounts.delete(sessionId)
    try {
      this.#setPendingApproval(sessionId, false)
    } catch (error) {
      // A deleted session has no state any more.
      this.#log.warn({ err: error, sessionId }, 'The end of a wait could not be shown')
    }
  }
}
