import { localizedError } from '@loomdesk/ipc'

/** Does one thing at a time for each session, in the order in which it was asked for. Stopping alone does not wait. */
export class SessionLanes {
  readonly #lanes = new Map<string, Lane>()

  /** `stopped` is aborted when the session is stopped after this call. */
  run<T>(sessionId: string, work: (stopped: AbortSignal) => Promise<T>): Promise<T> {
    const lane = this.#enter(sessionId)
    const { signal } = lane.stopping
    return this.#occupy(
      sessionId,
      lane,
      lane.last.then(() => work(signal)),
    )
  }

  /**
   * Runs a nested operation at once: in the queue it would wait for the work that it is a part of. Later calls wait for
   * it.
   */
  join<T>(sessionId: string, work: () => Promise<T>): Promise<T> {
    return this.#occupy(sessionId, this.#enter(sessionId), work())
  }

  /** Runs at once and tells what was asked for earlier. What is asked for later waits for it. */
  stop<T>(sessionId: string, work: (stopped: AbortSignal) => Promise<T>): Promise<T> {
    const lane = this.#enter(sessionId)
    const message = 'The session was stopped before its agent got the message.'
    lane.stopping.abort(localizedError(message, 'sessionRefusal.stopped'))
    lane.stopping = new AbortController()
    return this.#occupy(sessionId, lane, work(lane.stopping.signal))
  }

  #enter(sessionId: string): Lane {
    const lane = this.#lanes.get(sessionId) ?? { last: Promise.resolve(), stopping: new AbortController() }
    this.#lanes.set(sessionId, lane)
    return lane
  }

  #occupy<T>(sessionId: string, lane: Lane, result: Promise<T>): Promise<T> {
    const last = Promise.allSettled([lane.last, result]).finally(() => {
      if (lane.last === last) this.#lanes.delete(sessionId)
    })
    lane.last = last
    return result
  }
}

interface Lane {
  last: Promise<unknown>
  stopping: AbortController
}
