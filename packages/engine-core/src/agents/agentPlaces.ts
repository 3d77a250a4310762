import { raceWithAbort } from '@loomdesk/engine-shared'

interface Place {
  agentId: string
  /** It has worked before, and only waited for others meanwhile. */
  isReturning: boolean
  enter(): void
  refuse(error: Error): void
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

  /** Fails where the chat's model may have no other agents. */
  refuseIfClosed(sessionId: string): void {
    if (this.#getLimit(sessionId) === 0) throw closedError()
  }

  /** Settles when the agent may work. Fails when the signal is aborted before, or when nobody may. */
  async enter(sessionId: string, agentId: string, signal?: AbortSignal, isReturning = false): Promise<void> {
    signal?.throwIfAborted()
    const places = this.#require(sessionId)
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const place: Place = { agentId, isReturning, enter: resolve, refuse: reject }
    // Whoever has begun comes first: the sooner it ends, the sooner others begin.
    places.waiting = [...places.waiting, place].toSorted((a, b) => Number(b.isReturning) - Number(a.isReturning))
    this.#admit(sessionId)
    try {
      await raceWithAbort(promise, signal)
    } catch (error) {
      places.waiting = places.waiting.filter((other) => other !== place)
      this.leave(sessionId, agentId)
      throw error
    }
  }

  leave(sessionId: string, agentId: string): void {
    const { working, waiting, away } = this.#require(sessionId)
    working.delete(agentId)
    if (working.size + waiting.length + away.size === 0) this.#sessions.delete(sessionId)
    else this.#admit(sessionId)
  }

  /** Call it when the limit may have changed. */
  admitAll(): void {
    for (const sessionId of this.#sessions.keys()) this.#admit(sessionId)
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
    // An agent may wait for several others at once.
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

  #admit(sessionId: string): void {
    const places = this.#require(sessionId)
    const limit = this.#getLimit(sessionId)
    while (places.waiting[0]) {
      const [next] = places.waiting
      const isRefused = limit === 0 && !next.isReturning
      // A limit that has become 0 keeps nobody from ending.
      if (!isRefused && places.working.size >= Math.max(1, limit)) return
      places.waiting.shift()
      if (isRefused) {
        next.refuse(closedError())
      } else {
        places.working.add(next.agentId)
        next.enter()
      }
    }
  }

  #require(sessionId: string): SessionPlaces {
    const places = this.#sessions.get(sessionId) ?? { working: new Set(), away: new Map(), waiting: [] }
    this.#sessions.set(sessionId, places)
    return places
  }
}

function closedError(): Error {
  return new Error('Subagent delegation is disabled for this model. Do this part yourself.')
}
