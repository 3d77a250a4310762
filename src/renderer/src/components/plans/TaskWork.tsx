/*
 * Shows the state of a task that is assigned to an agent: a line on who does it or what it waits
 * for, and what it has cost. Both parts look up the running agent through the same hook, which
 * matches the session's tasks with the assignment. While an agent is at work the line is a button
 * to its task; otherwise it is plain text made from the assignment.
 */
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { isAtWork, openedTask, sessionTasks } from '../agents/sessionTasks.ts'
import { describeCost, useTaskProgress } from '../agents/TaskFacts.tsx'
import { nameModel } from '../profiles/nameModel.ts'
import { useModelOptions } from '../providers/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { cn } from '../ui/index.ts'

interface TaskWorkProps {
  /** The session whose agents share the plan. */
  sessionId: string
  assignment: PlanAssignment
}

/** Who does a task right now, and in which phase, or what it waits for: in one line, until the task is opened. */
export function TaskWork({ sessionId, assignment, isOpen }: TaskWorkProps & { isOpen: boolean }) {
  const { t } = useTranslation()
  // Read before the early return below, because hooks must run in the same order at each drawing.
  const agent = useAgentAtWork(sessionId, assignment)
  const { phase, status, reason, rounds } = assignment
  if (status === 'completed') return null
  const repeated = rounds > 0 && t('planPanel.rounds', { count: rounds })
  // A running agent goes before the status, so even a blocked assignment shows its agent as long
  // as one is at work.
  if (agent) return <AgentAtWork {...{ agent, phase, repeated, isOpen }} />
  const isBlocked = status === 'blocked'
  // A blocked task shows its reason alone, without phase or rounds.
  const facts = isBlocked ? [] : [t(`planPanel.${status}.${phase}`), repeated]
  return (
    <p className={cn(look, isOpen && 'wrap-anywhere whitespace-pre-wrap', isBlocked && 'text-error')}>
      {[...facts, reason && translateEngineText(reason)].filter(Boolean).join(' · ')}
    </p>
  )
}

/** Leads to all that the agent has done. */
function AgentAtWork({
  agent,
  phase,
  repeated,
  isOpen,
}: Pick<PlanAssignment, 'phase'> & { agent: TaskSummary; repeated: string | false; isOpen: boolean }) {
  const { t } = useTranslation()
  const { openPanel } = useWorkbench()
  const { options } = useModelOptions()
  const progress = useTaskProgress(agent)
  const { taskId, agentName, providerId, modelId, pendingApproval } = agent
  // An agent without a name goes by that of its model.
  const who = agentName ?? nameModel(options, { providerId, modelId })
  // The task is chosen first, so that it is already set when the panel is told to open.
  const show = () => {
    openedTask.set(taskId)
    openPanel('tasks')
  }
  return (
    <button
      type="button"
      onClick={show}
      className={cn(
        look,
        'focus-ring touch-target hover:text-fg',
        isOpen && 'whitespace-normal',
        pendingApproval && 'text-warning',
      )}
    >
      {[who, t(`agents.phase.${phase}`), ...progress, repeated].filter(Boolean).join(' · ')}
    </button>
  )
}

/**
 * Shared by the paragraph and the button, so that the line keeps its look when an agent starts or
 * ends. It may stand below them, as they read it only when they are drawn.
 */
const look =
  'relative -mt-1 mb-1 block max-w-full min-w-0 cursor-default truncate rounded-control pr-3 text-left text-secondary text-muted tabular-nums'

/** What all agents have cost that have worked on a task, with the one that is at it. */
export function TaskCost({ sessionId, assignment, item: { usage } }: TaskWorkProps & { item: PlanItem }) {
  const agent = useAgentAtWork(sessionId, assignment)
  // The two are added up, so the usage of the item must not yet contain what the running agent has
  // used.
  const spent = [
    usage && { costUsd: usage.costUsd, tokens: usage.inputTokens + usage.outputTokens },
    agent && { costUsd: agent.costUsd, tokens: agent.tokensIn + agent.tokensOut },
  ].filter((one) => one !== undefined)
  // Without all prices no sum is shown, or a part would pass for the whole.
  const isPriced = spent.every(({ costUsd, tokens }) => costUsd !== undefined || tokens === 0)
  // The fallback to 0 only meets entries without tokens. With 0.20 for 1000 tokens and an agent
  // that has used none, the sum is 0.20; once that agent has 500 tokens and no price, only the
  // 1500 tokens are left to show.
  const costUsd = isPriced ? spent.reduce((sum, one) => sum + (one.costUsd ?? 0), 0) : undefined
  const tokens = spent.reduce((sum, one) => sum + one.tokens, 0)
  if (tokens === 0) return null
  return (
    <span className="flex h-control shrink-0 items-center text-secondary text-subtle tabular-nums">
      {describeCost({ costUsd, tokens })}
    </span>
  )
}

/**
 * Tasks of the same assignment that are no longer at work are passed over, so this is undefined
 * between two agents.
 */
function useAgentAtWork(sessionId: string, { assignmentId }: PlanAssignment): TaskSummary | undefined {
  return useStore(sessionTasks.store, () =>
    sessionTasks.of(sessionId).find((task) => task.ultraAssignmentId === assignmentId && isAtWork(task)),
  )
}
