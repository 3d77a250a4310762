import type { EventEnvelope } from '@loomdesk/ipc'
import { LiveRun } from './liveRun.ts'

interface LiveRunsNeeds {
  onEvent(listener: (event: EventEnvelope) => void): () => void
  now(): number
  /** Runs the work when the next picture is drawn, or soon in a hidden window. */
  schedule(work: () => void): void
}

/** Follows the work of all sessions, whichever is on screen. */
export class LiveRuns {
  readonly #needs: LiveRunsNeeds
  readonly #runs = new Map<string, LiveRun>()
  /** Runs with the next picture. */
  #waiting: (() => void)[] = []
  #hasStarted = false

  constructor(needs: LiveRunsNeeds) {
    this.#needs = needs
  }

  /** Later calls do nothing. */
  start(): void {
    if (this.#hasStarted) return
    this.#hasStarted = true
    this.#needs.onEvent((event) => this.#receive(event))
  }

  of(sessionId: string): LiveRun {
    this.start()
    const run =
      this.#runs.get(sessionId) ?? new LiveRun({ now: this.#needs.now, withNextPicture: this.#withNextPicture })
    this.#runs.set(sessionId, run)
    return run
  }

  /** Lets every open chat read its session again. */
  resync(): void {
    for (const run of this.#runs.values()) run.resync()
  }

  #receive(event: EventEnvelope): void {
    const { sessionId, kind, payload } = event
    if (!sessionId) return
    if (kind === 'session-state' && payload.state === 'closed') this.#runs.delete(sessionId)
    else this.of(sessionId).receive(event)
  }

  readonly #withNextPicture = (work: () => void): void => {
    this.#waiting.push(work)
    if (this.#waiting.length > 1) return
    this.#needs.schedule(() => {
      const waiting = this.#waiting
      this.#waiting = []
      for (const work of waiting) work()
    })
  }
}
