/*
 * Turns the events of a download into one progress. Each event goes through `apply`, and
 * `progress` adds up the layers known so far, so the total can grow, and the percentage fall, when
 * a new layer appears.
 */
import type { PullProgress } from '@loomdesk/ipc/areas/ollama'

type PullPhase = PullProgress['phase']
type PullEvent = Readonly<Record<string, unknown>>

/** Adds up what a server says about a download, which comes in several layers. */
export class PullAggregator {
  readonly #layers = new Map<string, { total: number; completed: number }>()
  #phase: PullPhase = 'manifest'

  apply({ status, digest, total, completed }: PullEvent): void {
    const hasDigest = typeof digest === 'string' && digest !== ''
    if (hasDigest && typeof total === 'number') {
      // Replaces the earlier entry, as an event tells the whole count of its layer, not an
      // increase.
      this.#layers.set(digest, { total, completed: typeof completed === 'number' ? completed : 0 })
    }
    this.#phase = phaseFor(typeof status === 'string' ? status : '', hasDigest)
  }

  get progress(): Pick<PullProgress, 'phase' | 'completedBytes' | 'totalBytes' | 'percent'> {
    const layers = [...this.#layers.values()]
    const completedBytes = layers.reduce((sum, { completed }) => sum + completed, 0)
    const totalBytes = layers.reduce((sum, { total }) => sum + total, 0)
    return { phase: this.#phase, completedBytes, totalBytes, percent: toPercent(completedBytes, totalBytes) }
  }
}

function phaseFor(status: string, hasDigest: boolean): PullPhase {
  if (status === 'success') return 'done'
  if (status.startsWith('verifying')) return 'verifying'
  if (status.startsWith('writing') || status.startsWith('removing')) return 'writing'
  const isLayer = hasDigest || status.startsWith('pulling ')
  // "pulling manifest" begins like a layer, but no bytes of the model flow yet.
  return isLayer && status !== 'pulling manifest' ? 'downloading' : 'manifest'
}

/**
 * A total of 0 gives 0 instead of NaN, and more than the total stays at 100.
 */
export function toPercent(completedBytes: number, totalBytes: number): number {
  return totalBytes === 0 ? 0 : Math.round(Math.min(100, (completedBytes / totalBytes) * 100))
}
