import type { SessionManager } from '../sessions/index.ts'

/** The longest chain: a person's session prompts one, which prompts one, which prompts one. */
const LONGEST_CHAIN = 3

/** Keeps sessions that prompt each other from going on for ever, or from waiting for each other. */
export class PromptChains {
  readonly #store: Pick<SessionManager['store'], 'rawRecord' | 'setSessionMetadata'>
  readonly #waits = new Set<{ waiting: string; target: string }>()

  constructor(store: Pick<SessionManager['store'], 'rawRecord' | 'setSessionMetadata'>) {
    this.#store = store
  }

  /** Answers what the next session's place in the chain is. Throws at its end. */
  extend(from: string): number {
    const length = this.#lengthOf(from) + 1
    if (length <= LONGEST_CHAIN) return length
    throw new Error(
      `This work has already gone through ${LONGEST_CHAIN} sessions that prompted one another. Say here what you have; the user can go on from it.`,
    )
  }

  /** Notes the place of a session that goes on with what another one has asked of it. */
  place(sessionId: string, length: number): void {
    if (this.#lengthOf(sessionId) !== length) this.#store.setSessionMetadata(sessionId, { promptChain: length })
  }

  /** Ends the chain of a session to which a person has written. */
  end(sessionId: string): void {
    if (this.#lengthOf(sessionId) > 0) this.#store.setSessionMetadata(sessionId, { promptChain: 0 })
  }

  /** Throws when the target waits for the session itself, also through others. */
  async whileWaiting<Result>(waiting: string, target: string, work: () => Promise<Result>): Promise<Result> {
    if (this.#waitsFor(target, waiting)) {
      throw new Error(
        'That session waits for you, so you cannot wait for it. Finish your turn, and it gets your answer.',
      )
    }
    const wait = { waiting, target }
    this.#waits.add(wait)
    try {
      return await work()
    } finally {
      this.#waits.delete(wait)
    }
  }

  #waitsFor(waiting: string, target: string): boolean {
    return [...this.#waits].some(
      (wait) => wait.waiting === waiting && (wait.target === target || this.#waitsFor(wait.target, target)),
    )
  }

  #lengthOf(sessionId: string): number {
    const length = this.#store.rawRecord(sessionId)?.metadata?.promptChain
    return typeof length === 'number' ? length : 0
  }
}
