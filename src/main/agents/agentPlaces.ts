import { raceWithAbort } from '@loomdesk/engine-shared'

interface Place {
  agentId: string
  /** It has worked before, and only waited for others meanwhile. */
  isReturning: boolean
  enter(): void
}

interface SessionPlaces {
  readonly working: Set<string>
  readonly away: Map<string, number>
  waiting: Place[]
}

/** Lets only so many agents of a session work at once. The others wait for their turn. */
export class AgentPlaces {
  readonly #getLimit: (sessionId: string) => number
  readonly #sessions = new Map<string, SessionPlaces>()

  /** The limit may change at any time. */
  constructor(getLimit: (sessionId: string) => number) {
    this.#getLimit = getLimit
  }

  /** Whether nobody will ever get a place, as it looks now. */
  isClosed(sessionId: string): boolean {
    return this.#getLimit(sessionId) === 0
  }

  /** Settles when the agent may work. Fails when the signal is aborted before. */
  async enter(sessionId: string, agentId: string, signal?: AbortSignal, isReturning = false): Promise<void> {
    signal?.throwIfAborted()
    const places = this.#require(sessionId)
    const { promise, resolve } = Promise.withResolvers<void>()
    const place: Place = { agentId, isReturning, enter: resolve }
    // Whoever has begun comes first: the sooner it ends, the sooner others begin.
    places.waiting = [...places.waiting, place].toSorted((a, b) => Number(b.isReturning) - Number(a.isReturning))
    this.admit(sessionId)
    try {
      await raceWithAbort(promise, signal)
    } catch (error) {
      places.waiting = places.waiting.filter((other) => other !== place)
      this.leave(sessionId, agentId)
      throw error
    }
  }

  leave(sessionId: string, agentId: string): void {
    this.#require(sessionId).working.delete(agentId)
    this.admit(sessionId)
  }

  /**
   * For an agent that waits for others: they get its place meanwhile. Without that, all would wait for ever once each place
   * is taken by one that waits.
   */
  async whileAway<Result>(
    sessionId: string,
    agentId: string,
    signal: AbortSignal | undefined,
    wait: () => Promise<Result>,
  ): Promise<Result> {
    const { away } = this.#require(sessionId)
    // It may wait for several at once.
    away.set(agentId, (away.get(agentId) ?? 0) + 1)
    this.leave(sessionId, agentId)
    try {
      return await wait()
    } finally {
      const others = (away.get(agentId) ?? 1) - 1
      if (others > 0) away.set(agentId, others)
      else away.delete(agentId)
      if (others === 0 && !signal?.aborted) await this.enter(sessionId, agentId, signal, true).catch(() => {})
    }
  }

  /** Call it when the limit may have changed. */
  admit(sessionId: string): void {
    const places = this.#require(sessionId)
    const limit = this.#getLimit(sessionId)
    while (places.waiting[0]) {
      const [next] = places.waiting
      // A limit that has become 0 keeps nobody from ending.
      if (places.working.size >= (next.isReturning ? Math.max(1, limit) : limit)) return
      places.waiting.shift()
      places.working.add(next.agentId)
      next.enter()
    }
  }

  #require(sessionId: string): SessionPlaces {
    const places = this.#sessions.get(sessionId) ?? { working: new Set(), away: new Map(), waiting: [] }
    this.#sessions.set(sessionId, places)
    return places
  }
}
