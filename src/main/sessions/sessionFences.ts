import type { Logger } from '../platform/index.ts'

export interface SessionFencesNeeds {
  /** Gives up what this process keeps for a stopped engine, its claim among it. */
  liberarMotorDeSesion(sessionId: string): void | Promise<void>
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
  readonly #actividadLocalDeSesion = new Map<string, Activity>()
  /** Sessions whose resources are to be released once their producers have left. */
  readonly #porLiberar = new Set<string>()
  readonly #limpiezasDeRecursos = new Map<string, Promise<void>>()

  constructor(needs: SessionFencesNeeds) {
    this.#needs = needs
  }

  async conProductorLocalDeSesion<T>(sessionId: string, operation: () => T | Promise<T>): Promise<T> {
    while (this.#limpiezasDeRecursos.has(sessionId)) await this.#limpiezasDeRecursos.get(sessionId)
    const activity = this.#enter(sessionId)
    activity.productores++
    try {
      return await operation()
    } finally {
      activity.productores--
      if (activity.productores === 0) this.#lastProducerHasLeft(sessionId, activity)
    }
  }

  conProductoresLocalesDeSesiones<T>(sessionIds: readonly string[], operation: () => T | Promise<T>): Promise<T> {
    return nest(sessionIds, (id, inner) => this.conProductorLocalDeSesion(id, inner), operation)
  }

  /** Waits without limit for the producers inside. A second deletion of the same session fails at once. */
  async conBorradoLocalDeSesion<T>(sessionId: string, operation: () => T | Promise<T>): Promise<T> {
    const activity = this.#enter(sessionId)
    activity.borrando = true
    try {
      if (activity.productores > 0) {
        const { promise, resolve } = Promise.withResolvers<void>()
        activity.resolverVacio = resolve
        await promise
      }
      await this.#limpiezasDeRecursos.get(sessionId)
      return await operation()
    } finally {
      this.#actividadLocalDeSesion.delete(sessionId)
    }
  }

  conBorradoLocalDeSesiones<T>(sessionIds: readonly string[], operation: () => T | Promise<T>): Promise<T> {
    return nest(sessionIds, (id, inner) => this.conBorradoLocalDeSesion(id, inner), operation)
  }

  /** Whether a producer of this process is inside. */
  hasProducers(sessionId: string): boolean {
    return (this.#actividadLocalDeSesion.get(sessionId)?.productores ?? 0) > 0
  }

  /** Events of the engine for such a session are dropped. */
  isBeingDeleted(sessionId: string): boolean {
    return this.#actividadLocalDeSesion.get(sessionId)?.borrando ?? false
  }

  /** Called by a producer that has stopped the session's engine. The release comes when the last producer has left. */
  marcarRecursosPorLiberar(sessionId: string): void {
    this.#porLiberar.add(sessionId)
  }

  #enter(sessionId: string): Activity {
    const activity = this.#actividadLocalDeSesion.get(sessionId) ?? { productores: 0, borrando: false }
    if (activity.borrando) throw new Error(`Session ${sessionId} deletion is already in progress.`)
    this.#actividadLocalDeSesion.set(sessionId, activity)
    return activity
  }

  #lastProducerHasLeft(sessionId: string, activity: Activity): void {
    if (this.#porLiberar.delete(sessionId)) {
      const release = this.#releaseResources(sessionId).finally(() => this.#limpiezasDeRecursos.delete(sessionId))
      this.#limpiezasDeRecursos.set(sessionId, release)
    }
    activity.resolverVacio?.()
    if (!activity.borrando) this.#actividadLocalDeSesion.delete(sessionId)
  }

  /** Nobody waits for the outcome, and the session must open again whatever it is. */
  async #releaseResources(sessionId: string): Promise<void> {
    for (const release of [this.#needs.liberarMotorDeSesion, this.#needs.sessionResourceCleanup]) {
      try {
        await release(sessionId)
      } catch (error) {
        this.#needs.log.warn({ err: error, sessionId }, 'A resource of a stopped session could not be released')
      }
    }
  }
}

interface Activity {
  productores: number
  borrando: boolean
  resolverVacio?: () => void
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
