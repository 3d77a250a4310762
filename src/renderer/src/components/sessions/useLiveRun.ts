import { onEvent } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import type { LiveRun } from './liveRun.ts'
import { LiveRuns } from './liveRuns.ts'
import type { RunRecord } from './runRecord.ts'

/** The page's one record of what the agents are doing. */
export const liveRuns = new LiveRuns({
  onEvent,
  now: Date.now,
  // A hidden window draws no pictures.
  schedule: (work) => (document.hidden ? setTimeout(work, 100) : requestAnimationFrame(work)),
})

export function runOf(sessionId: string): LiveRun {
  return liveRuns.of(sessionId)
}

/**
 * What a component shows of a session's work. It is drawn again only when that part is another one, so the part has to keep
 * its identity while nothing changed in it.
 */
export function useLiveRun<Part>(sessionId: string, select: (run: RunRecord) => Part): Part {
  return useStore(runOf(sessionId), select)
}
