import { onEvent } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { LiveRunsStore } from './liveRuns.ts'
import type { RunRecord } from './runRecord.ts'

/** The page's one record of what the agents are doing. */
export const liveRuns = new LiveRunsStore({
  onEvent,
  now: Date.now,
  // A hidden window draws no pictures.
  schedule: (work) => (document.hidden ? setTimeout(work, 100) : requestAnimationFrame(work)),
})

/**
 * What a component shows of a session's work. It is drawn again only when that part is another one, so the part has to keep
 * its identity while nothing changed in it.
 */
export function useLiveRun<Part>(sessionId: string, select: (run: RunRecord) => Part): Part {
  return useStore(liveRuns.storeOf(sessionId), select)
}
