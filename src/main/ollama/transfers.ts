/** Progress reaches interfaces this often at most. */
const INTERVAL_MS = 250

interface Progress {
  providerId: string
  model: string
  phase: string
}

interface Transfer<P> {
  progress: P
  readonly stopping: AbortController
  /** What interfaces have heard. */
  toldPhase?: string
  /** Set while they are to hear of more. */
  telling?: NodeJS.Timeout
}

/** What is on its way to servers or from them: one transfer for each model of each server. */
export class Transfers<P extends Progress> {
  readonly #running = new Map<string, Transfer<P>>()
  readonly #broadcast: (progress: P) => void

  constructor(broadcast: (progress: P) => void) {
    this.#broadcast = broadcast
  }

  list(): P[] {
    return [...this.#running.values()].map(({ progress }) => progress)
  }

  has({ providerId, model }: Pick<P, 'providerId' | 'model'>): boolean {
    return this.#running.has(keyOf(providerId, model))
  }

  /** Answers a function that tells how it goes, and the signal that ends it. */
  begin(first: P) {
    const transfer: Transfer<P> = { progress: first, stopping: new AbortController() }
    this.#running.set(keyOf(first.providerId, first.model), transfer)
    return {
      signal: transfer.stopping.signal,
      report: (change: Partial<P>) => this.#report(transfer, change),
    }
  }

  /** Forgets a transfer that is no longer on its way. */
  end({ providerId, model }: Pick<P, 'providerId' | 'model'>): void {
    this.#running.delete(keyOf(providerId, model))
  }

  cancel(providerId: string, model: string): void {
    this.#running.get(keyOf(providerId, model))?.stopping.abort()
  }

  cancelAll(): void {
    for (const { stopping } of this.#running.values()) stopping.abort()
  }

  #report(transfer: Transfer<P>, change: Partial<P>): void {
    transfer.progress = { ...transfer.progress, ...change }
    // A new phase is news at any time, and the last one above all.
    if (transfer.progress.phase !== transfer.toldPhase) this.#tell(transfer)
    else transfer.telling ??= setTimeout(() => this.#tell(transfer), INTERVAL_MS).unref()
  }

  #tell(transfer: Transfer<P>): void {
    clearTimeout(transfer.telling)
    delete transfer.telling
    transfer.toldPhase = transfer.progress.phase
    this.#broadcast(transfer.progress)
  }
}

/**
 * Names a model as servers do, which call one without a tag ":latest", and see no difference between "Qwen3" and
 * "qwen3".
 */
export function nameWithTag(model: string): string {
  const name = model.trim().toLowerCase()
  return name.lastIndexOf(':') > name.lastIndexOf('/') ? name : `${name}:latest`
}

function keyOf(providerId: string, model: string): string {
  return `${providerId} ${nameWithTag(model)}`
}
