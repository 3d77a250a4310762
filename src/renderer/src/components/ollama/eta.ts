import type { PullProgress } from '@loomdesk/ipc/areas/ollama'
import { useEffect, useState } from 'react'
import { Store, useStore } from '../../store/index.ts'

/** The speed is that of the last seconds, not of the whole download. */
const ETA_WINDOW_MS = 15_000
/** Less says nothing about the speed. */
const ETA_MIN_SAMPLE_MS = 2_000

type Progress = Pick<PullProgress, 'model' | 'phase' | 'completedBytes' | 'totalBytes'>

/** Estimates how long a download will still take: in whole seconds, or nothing while nobody can tell. */
export class RemainingTime {
  #model: string | undefined
  #samples: { at: number; bytes: number }[] = []
  readonly #seconds = new Store<number | undefined>(undefined)
  readonly getState = this.#seconds.getState
  readonly subscribe = this.#seconds.subscribe

  add({ model, phase, completedBytes, totalBytes }: Progress, now: number): void {
    if (model !== this.#model) {
      this.#model = model
      this.#samples = []
      this.#seconds.set(undefined)
    }
    if (phase !== 'downloading' || totalBytes <= 0) {
      this.#seconds.set(undefined)
      return
    }
    const samples = this.#samples
    samples.push({ at: now, bytes: completedBytes })
    while (samples.length > 2 && samples[1]!.at < now - ETA_WINDOW_MS) samples.shift()
    const [oldest] = samples
    const elapsed = now - oldest!.at
    const moved = completedBytes - oldest!.bytes
    if (elapsed >= ETA_MIN_SAMPLE_MS && moved > 0) {
      this.#seconds.set(Math.round((totalBytes - completedBytes) / (moved / elapsed) / 1000))
    }
  }
}

export function useEta({ model, phase, completedBytes, totalBytes }: Progress): number | undefined {
  const [remaining] = useState(() => new RemainingTime())
  useEffect(() => {
    remaining.add({ model, phase, completedBytes, totalBytes }, performance.now())
  }, [remaining, model, phase, completedBytes, totalBytes])
  return useStore(remaining)
}

/** The time that is left, in steps that can be read while they change: "25 s", "4 min", "1 h 20 min". */
export function formatEta(seconds: number): string {
  if (seconds < 60) return `${Math.max(Math.ceil(seconds / 5), 1) * 5} s`
  const minutes = Math.ceil(seconds / 60)
  return minutes < 60 ? `${minutes} min` : `${Math.floor(minutes / 60)} h ${minutes % 60} min`
}
