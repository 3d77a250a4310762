import { type RewindEffects, type RewindItem, type RewindState, withoutUndefined } from '@loomdesk/engine-shared'

/** What a caller keeps of a session beside its files and its conversation. */
export interface KeptState {
  state: RewindState
  /** What becomes of what the team has learnt in the turns that go: "rewind" forgets it. */
  teamMemoryDecision?: string
}

/** Says what an undo makes invalid that goes back to the end of a run. */
export function deriveRewindEffects({ state, teamMemoryDecision }: KeptState, targetRunCount: number): RewindEffects {
  const listLater = (items: readonly RewindItem[] = []) =>
    items.filter((item) => !isUpTo(targetRunCount, item)).map(({ id }) => id)
  const isCovered = (state.sessionContinuity?.coveredRunCount ?? 0) <= targetRunCount
  const hasLearnt = listLater(state.teamMemory).length > 0
  return {
    runsInvalidated: listLater(state.runs),
    toolsInvalidated: listLater(state.tools),
    approvalsInvalidated: listLater(state.approvals),
    queueCancelled: listLater(state.queue),
    artifactsDetached: listLater(state.artifacts),
    plansInvalidated: listLater(state.plans),
    tasksInvalidated: listLater(state.tasks),
    sessionContinuity: isCovered ? 'preserve' : 'mark-stale',
    memory: {
      individual: 'preserve',
      organization: 'preserve',
      team: hasLearnt ? (teamMemoryDecision ?? DECISION_REQUIRED) : 'preserve',
    },
  }
}

const DECISION_REQUIRED = 'decision-required'

export function needsDecision({ memory }: RewindEffects): boolean {
  return memory.team === DECISION_REQUIRED
}

/** What is left for a caller to keep after an undo. All that has no run stays. */
export function nextRewindState<State extends RewindState>(
  state: State,
  targetRunCount: number,
  effects: RewindEffects,
): State {
  const next: RewindState = {
    runs: without(state.runs, effects.runsInvalidated),
    tools: without(state.tools, effects.toolsInvalidated),
    approvals: without(state.approvals, effects.approvalsInvalidated),
    queue: without(state.queue, effects.queueCancelled),
    plans: without(state.plans, effects.plansInvalidated),
    tasks: without(state.tasks, effects.tasksInvalidated),
    teamMemory:
      effects.memory.team === 'rewind'
        ? state.teamMemory?.filter((item) => isUpTo(targetRunCount, item))
        : state.teamMemory,
    sessionContinuity:
      effects.sessionContinuity === 'mark-stale'
        ? { ...state.sessionContinuity, coveredRunCount: targetRunCount }
        : state.sessionContinuity,
  }
  return { ...state, ...withoutUndefined(next) }
}

function without(items: readonly RewindItem[] | undefined, ids: readonly string[]): RewindItem[] | undefined {
  return items?.filter(({ id }) => !ids.includes(id))
}

function isUpTo(runCount: number, item: RewindItem): boolean {
  return (item.runCount ?? 0) <= runCount
}
