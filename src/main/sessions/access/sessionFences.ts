import { localizedError } from '@loomdesk/ipc'
import type { Logger } from '../../platform/index.ts'

export interface SessionFencesNeeds {
  /** Gives up what this process keeps for a stopped engine, its claim among it. */
  releaseEngine(sessionId: string): void | Promise<void>
  /** Closes what else was open for a session whose engine has been stopped. */
  sessionResourceCleanup(sessionId: string): void | Promise<void>
  log: Logger
}

/**
 * Keeps the deletion of a session from removing what the same process is still writing. Producers are operations that
 * may write data of the session; any number of them run side by side. A deletion refuses new ones, waits for those
 * inside, and then runs alone.
 *
 * A producer must not delete its own session: it would wait for itself.
 */
export class SessionFences {
  readonly #needs: SessionFencesNeeds
  readonly #activities = new Map<string, Activity>()
  /** Sessions whose resources are to be released once their producers have left. */
  readonly #toRelease = new Set<string>()
  readonly #resourceCleanups = new Map<string, Promise<void>>()

  constructor(needs: SessionFencesNeeds) {
    this.#needs = needs
  }

  async whileProducing<T>(sessionId: string, operation: () => T | Promise<T>): Promise<T> {
    while (this.#resourceCleanups.has(sessionId)) await this.#resourceCleanups.get(sessionId)
    return this.#produce(sessionId, this.#enter(sessionId), operation)
  }

  /** Runs a nested operation of a producer. It is let in while a deletion waits, which then waits for it as well. */
  whileStillProducing<T>(sessionId: string, operation: () => T | Promise<T>): Promise<T> {
    return this.#produce(sessionId, this.#activities.get(sessionId) ?? this.#enter(sessionId), operation)
  }

  async #produce<T>(sessionId: string, activity: Activity, operation: () => T | Promise<T>): Promise<T> {
    activity.producers++
    try {
      return await operation()
    } finally {
      activity.producers--
      if (activity.producers === 0) this.#lastProducerHasLeft(sessionId, activity)
    }
  }

  whileProducingForAll<T>(sessionIds: readonly string[], operation: () => T | Promise<T>): Promise<T> {
    return nest(sessionIds, (id, inner) => this.whileProducing(id, inner), operation)
  }

  /** Waits without limit for the producers inside. A second deletion of the same session fails at once. */
  async whileDeleting<T>(sessionId: string, operation: () => T | Promise<T>): Promise<T> {
    const activity = this.#enter(sessionId)
    activity.deleting = true
    try {
      if (activity.producers > 0) {
        const { promise, resolve } = Promise.withResolvers<void>()
        activity.resolveEmpty = resolve
        await promise
      }
      await this.#resourceCleanups.get(sessionId)
      return await operation()
    } finally {
      this.#activities.delete(sessionId)
    }
  }

  whileDeletingAll<T>(sessionIds: readonly string[], operation: () => T | Promise<T>): Promise<T> {
    return nest(sessionIds, (id, inner) => this.whileDeleting(id, inner), operation)
  }

  /** Whether a producer of this process is inside. */
  hasProducers(sessionId: string): boolean {
    return (this.#activities.get(sessionId)?.producers ?? 0) > 0
  }

  /** Events of the engine for such a session are dropped. */
  isBeingDeleted(sessionId: string): boolean {
    return this.#activities.get(sessionId)?.deleting ?? false
  }

  /** Called by a producer that has stopped the session's engine. The release comes when the last producer has left. */
  markResourcesForRelease(sessionId: string): void {
    this.#toRelease.add(sessionId)
  }

  #enter(sessionId: string): Activity {
    const activity = this.#activities.get(sessionId) ?? { producers: 0, deleting: false }
    if (activity.deleting) {
      const message = `Session ${sessionId} deletion is already in progress.`
      throw localizedError(message, 'sessionRefusal.beingDeleted')
    }
    this.#activities.set(sessionId, activity)
    return activity
  }

  #lastProducerHasLeft(sessionId: string, activity: Activity): void {
    if (this.#toRelease.delete(sessionId)) {
      const release = this.#releaseResources(sessionId).finally(() => this.#resourceCleanups.delete(sessionId))
      this.#resourceCleanups.set(sessionId, release)
    }
    activity.resolveEmpty?.()
    if (!activity.deleting) this.#activities.delete(sessionId)
  }

  /** Nobody waits for the outcome, and the session must open again whatever it is. */
  async #releaseResources(sessionId: string): Promise<void> {
    for (const release of [this.#needs.releaseEngine, this.#needs.sessionResourceCleanup]) {
      try {
        await release(sessionId)
      } catch (error) {
        this.#needs.log.warn({ err: error, sessionId }, 'A resource of a stopped session could not be released')
      }
    }
  }
}

interface Activity {
  producers: number
  deleting: boolean
  resolveEmpty?: () => void
}

/** Always in the same order, so that two operations on several sessions never wait for each other. */
function nest<T>(
  sessionIds: readonly string[],
  enter: (sessionId: string, inner: () => Promise<T>) => Promise<T>,
  operation: () => T | Promise<T>,
): Promise<T> {
  const innermost = async () => operation()
  return [...new Set(sessionIds)]
    .toSorted()
    .reduceRight<() => Promise<T>>((inner, sessionId) => () => enter(sessionId, inner), innermost)()
}
