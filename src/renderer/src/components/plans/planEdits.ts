import type {
  PinnableField,
  PlanAuto,
  PlanAutoLimits,
  PlanEdit,
  PlanItem,
  PlanStatus,
  PlanSummary,
} from '@loomdesk/ipc/areas/plan'
import { invoke } from '../../ipc/index.ts'
import { planCache, type PlanPlace } from './planCache.ts'
import { moveTask } from './planRows.ts'

/** What people change in a task. Null leaves the choice to the agents again. */
export interface TaskDetails extends Partial<
  Pick<PlanItem, 'title' | 'note' | 'doneWhen' | 'dependsOn' | 'attachments'>
> {
  agent?: string | null
  model?: string | null
  effort?: string | null
}

type NewTask = Pick<PlanItem, 'id' | 'title' | 'agent' | 'effort' | 'images' | 'attachments'>

export type PlanEdits = ReturnType<typeof createPlanEdits>

/** What a person can do with a plan. Each ends when every view shows the change, and fails with a message for the person. */
export function createPlanEdits({ sessionId, projectId, executionSessionId = sessionId }: PlanPlace) {
  const place = { sessionId, ...(projectId !== undefined && { projectId }) }
  const edit = async (...ops: PlanEdit[]) => {
    planCache.apply(await invoke('session:planUserEdit', { ...place, ops }), sessionId)
  }
  const run = { sessionId: executionSessionId }
  const take = async (answer: Promise<PlanSummary>) => planCache.apply(await answer, executionSessionId)
  const update = (id: string, change: Omit<PlanEdit, 'op' | 'id'>) => edit({ op: 'update', id, ...change })
  return {
    setStatus: (id: string, status: PlanStatus) => update(id, { status }),
    /** Brings a task back that was dropped, as it was. Its status belongs to the agents again unless it was the person's. */
    restore: ({ id, status, pinnedFields }: PlanItem) =>
      edit(
        { op: 'update', id, status },
        ...(pinnedFields?.includes('status') ? [] : [{ op: 'update' as const, id, unpin: ['status' as const] }]),
      ),
    addItem: (task: NewTask) => edit({ op: 'add', status: 'pending', type: 'task', ...task }),
    /** What a damaged file holds is kept beside it. */
    startAnew: async () => planCache.apply(await invoke('session:planStartAnew', place), sessionId),
    /** Puts a task in the place of another one with the same parent. */
    async move(movedId: string, targetId: string) {
      const places = moveTask(planCache.find(sessionId)?.items ?? [], movedId, targetId)
      if (places) await edit(...places.map((place) => ({ op: 'update' as const, ...place })))
    },
    setTaskDetails: (id: string, details: TaskDetails) => update(id, describeDetails(details)),
    unpinField: (id: string, field: PinnableField) => update(id, { unpin: [field] }),
    removeItem: (id: string) => edit({ op: 'remove', id }),
    // What follows concerns the session that works on the plan.
    /** Limits that are not given stay. */
    setAuto: (mode: PlanAuto['mode'], limits: PlanAutoLimits = {}) =>
      take(invoke('session:planSetAuto', { ...run, mode, ...limits })),
    setMaxCycles: (maxCycles: number) => take(invoke('session:planSetMaxCycles', { ...run, maxCycles })),
    continueNow: () => take(invoke('session:planContinueNow', run)),
    softStop: () => take(invoke('session:planSoftStop', run)),
    setEscalation: (enabled: boolean) => invoke('session:setPlanEscalation', { ...run, enabled }),
    editGoal: (condition: string) => take(invoke('session:planGoalCommand', { ...run, action: 'edit', condition })),
    commandGoal: (action: 'pause' | 'resume' | 'clear') => take(invoke('session:planGoalCommand', { ...run, action })),
    loadRevisions: () => invoke('session:planRevisions', place),
  }
}

function describeDetails({ agent, model, effort, ...content }: TaskDetails): Omit<PlanEdit, 'op' | 'id'> {
  const choices = Object.entries({ model, effort, agent })
  const unpin = choices.flatMap(([field, value]) => (value === null ? [field as PinnableField] : []))
  return {
    ...content,
    ...Object.fromEntries(choices.filter(([, value]) => typeof value === 'string')),
    ...(unpin.length > 0 && { unpin }),
  }
}
