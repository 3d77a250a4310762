import { useCallback, useSyncExternalStore } from 'react'
import { onEvent } from '../ipc/index.ts'
import { LiveRunsStore } from './liveRuns.ts'
import type { RunRecord } from './runRecord.ts'

/** The page's one record of what the agents are doing. */
export const liveRuns = new LiveRunsStore({
  onEvent,
  now: Date.now,
  // A hidden window draws no pictures.
  schedule: (work) => (document.hidden ? setTimeout(work, 100) : requestAnimationFrame(work)),
})

export function useLiveRun(sessionId: string): RunRecord {
  const subscribe = useCallback((listener: () => void) => liveRuns.subscribe(sessionId, listener), [sessionId])
  return useSyncExternalStore(subscribe, () => liveRuns.get(sessionId))
}
