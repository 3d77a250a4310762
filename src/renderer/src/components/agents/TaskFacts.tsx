import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { CircleSlash, Hand, type LucideIcon } from 'lucide-react'
import { formatDuration, formatTokens, formatUsd } from '../../i18n/format.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { describeProviderTool } from '../../contributions/toolPresenter.ts'
import { nameModel } from '../profiles/nameModel.ts'
import { useModelOptions } from '../providers/index.ts'
import { IconButton, StatusMark, StopIcon, type Tone, useVisibleNow } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { findPlanPhase } from './planPhase.ts'
import { isAtWork } from './sessionTasks.ts'

type Look = 'cancelled' | 'completed' | 'failed' | 'queued' | 'running' | 'stopping' | 'waiting'

const marks: Record<Look, { tone: Tone; icon?: LucideIcon }> = {
  queued: { tone: 'neutral' },
  running: { tone: 'accent' },
  waiting: { tone: 'warning', icon: Hand },
  stopping: { tone: 'neutral' },
  completed: { tone: 'success' },
  failed: { tone: 'error' },
  cancelled: { tone: 'neutral', icon: CircleSlash },
}

function lookOf({ status, phase, pendingApproval }: TaskSummary): Look {
  if (status === 'stop_requested') return 'stopping'
  if (status !== 'running') return status
  if (pendingApproval) return 'waiting'
  return phase === 'queued' ? 'queued' : 'running'
}

export function TaskMark({ task }: { task: TaskSummary }) {
  return <LookMark look={lookOf(task)} />
}

export function LookMark({ look }: { look: Look }) {
  const { t } = useTranslation()
  return <StatusMark {...marks[look]} label={t(`agents.look.${look}`)} />
}

/** What the agent does now, or how it has ended, with its model and what it has cost. */
export function TaskFacts({ task }: { task: TaskSummary }) {
  const { t } = useTranslation()
  const { options } = useModelOptions()
  const [action, duration] = useTaskProgress(task)
  const { copy, providerId, modelId, costUsd, tokensIn, tokensOut } = task
  const model = nameModel(options, { providerId, modelId })
  const cost = describeCost({ costUsd, tokens: tokensIn + tokensOut })
  return [action, copy && t('agents.inCopy'), duration, model, cost].filter(Boolean).join(' · ')
}

/** What the agent does now, or how it has ended, and how long it has taken. */
export function useTaskProgress(task: TaskSummary): [action: string, duration: string | undefined] {
  const { t } = useTranslation()
  const now = useVisibleNow(1_000, isAtWork(task))
  const { currentTool, currentTarget, startedAt, endedAt } = task
  const look = lookOf(task)
  const action = look === 'running' && currentTool ? describeProviderTool(currentTool, currentTarget) : undefined
  return [
    action ? t(action.key, { tool: '', target: '', ...action.values }) : t(`agents.look.${look}`),
    look === 'queued' ? undefined : formatDuration((endedAt ?? now) - startedAt),
  ]
}

/** What an agent has cost: in dollars where the price is known, else in tokens. */
export function describeCost({ costUsd, tokens }: { costUsd: number | undefined; tokens: number }): string | undefined {
  if (costUsd !== undefined) return formatUsd(costUsd)
  return tokens > 0 ? i18n.t('chat.turnTokens', { tokens: formatTokens(tokens) }) : undefined
}

/** Ends the agent with all that it has started. Absent once it has ended. */
export function StopTask({ task }: { task: TaskSummary }) {
  const { t } = useTranslation()
  const { taskId, parentSessionId: sessionId, title, status } = task
  if (!isAtWork(task)) return null
  return (
    <IconButton
      icon={StopIcon}
      label={t('agents.stop', { title })}
      disabled={status === 'stop_requested'}
      onClick={() => void tellFailure(invoke('task:stop', { sessionId, taskId }), t('agents.stopFailed', { title }))}
    />
  )
}

/** Who works, in which phase of a plan's task, and on what. */
export function nameTask(task: TaskSummary): string {
  const phase = findPlanPhase(task)
  return [task.agentName, phase && i18n.t(`agents.phase.${phase}`), task.title].filter(Boolean).join(' · ')
}
