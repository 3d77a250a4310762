import { type EngineLogger, formatError, leveledLog } from '@loomdesk/engine-shared'
import type { BackgroundJobStore, CompletionEvent } from './backgroundJobStore.ts'

/** The session of the job is gone, so that nobody can ever hear of its end. */
export class DiscardBackgroundJobCompletionError extends Error {
  override name = 'DiscardBackgroundJobCompletionError'
}

interface BackgroundJobDispatcherNeeds {
  logger?: EngineLogger
  store: BackgroundJobStore
  deliver(event: CompletionEvent): void
}

/** Somewhat longer than a claim lasts. */
const RETRY_MS = 31_000

/** Delivers completion events to their sessions. What cannot be delivered now waits in the store, also over a restart. */
export class BackgroundJobDispatcher {
  readonly #needs: BackgroundJobDispatcherNeeds
  #retry: NodeJS.Timeout | undefined
  #isStopped = false

  constructor(needs: BackgroundJobDispatcherNeeds) {
    this.#needs = needs
  }

  /** Call it at the start and whenever a job has ended. */
  drain(): void {
    if (this.#isStopped) return
    try {
      this.#deliverAll()
      // A delivery may have failed, or its process was killed.
      if (!this.#needs.store.hasUndeliveredCompletions()) return
    } catch (error) {
      leveledLog(this.#needs.logger, 'warn', 'The ends of background jobs cannot be read', { err: error })
    }
    this.#retry ??= setTimeout(() => {
      this.#retry = undefined
      this.drain()
    }, RETRY_MS).unref()
  }

  stop(): void {
    this.#isStopped = true
    clearTimeout(this.#retry)
  }

  #deliverAll(): void {
    const { store, logger } = this.#needs
    for (let event = store.claimCompletion(); event; event = store.claimCompletion()) {
      try {
        this.#needs.deliver(event)
        store.markCompletionDelivered(event.eventId)
      } catch (error) {
        if (error instanceof DiscardBackgroundJobCompletionError) {
          store.markCompletionDiscarded(event.eventId, error.message)
        } else {
          const message = 'A session has not heard yet how a background job has ended'
          leveledLog(logger, 'warn', message, { err: error, ...event })
          store.markCompletionFailed(event.eventId, formatError(error))
        }
      }
    }
  }
}
