import type { PlanItem, PlanSummary } from '@loomdesk/ipc/areas/plan'
import { noAuto } from './noAuto.ts'

/** A task that nobody has begun, called by its id. */
export function taskOf(id: string, fields: Partial<PlanItem> = {}): PlanItem {
  return { id, title: id, status: 'pending', type: 'task', ...fields }
}

/** A plan as the main process tells of it. */
export function planOf(sessionId: string, currentRevision: number, items: PlanItem[]): PlanSummary {
  return {
    sessionId,
    currentRevision,
    items,
    revisionCount: currentRevision + 1,
    auto: noAuto,
    backgroundNotices: [],
    backgroundNoticesPaused: false,
  }
}
