/*
 * Sums up a set of agents in one line, with how many there are, how many stand in each group and
 * what they cost together, and opens to one AgentRow per agent. The event carries only task ids;
 * the tasks come from the session's task list, so the figures follow that list as it changes.
 * groupOf sorts each task into a group, and the groups table decides order and colour.
 */
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { Bot } from 'lucide-react'
import { memo } from 'react'
import { formatUsd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSessionTasks } from '../agents/sessionTasks.ts'
import { nameTask } from '../agents/TaskFacts.tsx'
import { DisclosureButton, useDisclosure } from '../ui/Collapsible.tsx'
import { cn, Icon, type Tone } from '../ui/index.ts'
import { toneText } from '../ui/tone.ts'
import type { UltraAgentsEvent } from './chatEvent.ts'
import { AgentRow } from './SubagentRow.tsx'

interface UltraAgentsRowProps {
  event: UltraAgentsEvent
  sessionId: string
}

/** The agents that have worked side by side on the plan, as one line that opens to each of them. */
export const UltraAgentsRow = memo(function UltraAgentsRow({ event: { id, taskIds }, sessionId }: UltraAgentsRowProps) {
  const { t } = useTranslation()
  const [isOpen, toggle] = useDisclosure(id)
  // Indexed by id, because the rows follow the order of taskIds and not that of the session's
  // list.
  const tasks = new Map(useSessionTasks(sessionId).map((task) => [task.taskId, task]))
  // An id without a task yields an empty list and drops out: of three ids with one unknown, two
  // agents are counted and shown.
  const agents = taskIds.flatMap((taskId) => tasks.get(taskId) ?? [])
  // Holds only groups that have members, which is why has() is enough below to leave out the empty
  // ones.
  const counts = Map.groupBy(agents, groupOf)
  // A task without a cost adds 0, and a sum of 0 is not shown.
  const cost = agents.reduce((sum, { costUsd = 0 }) => sum + costUsd, 0)
  return (
    <div>
      <DisclosureButton isOpen={isOpen} onClick={toggle}>
        <Icon icon={Bot} size="sm" className="text-subtle" />
        <span className="shrink-0">{t('agents.onPlan', { count: agents.length })}</span>
        <span className="ml-auto truncate pl-2 text-secondary text-subtle tabular-nums">
          {groups
            .filter(({ name }) => counts.has(name))
            .map(({ name, tone }, index) => (
              <span key={name}>
                {index > 0 && ' · '}
                <span className={cn(tone && toneText[tone])}>
                  {t(`agents.group.${name}`, { count: counts.get(name)?.length })}
                </span>
              </span>
            ))}
          {cost > 0 && ` · ${formatUsd(cost)}`}
        </span>
      </DisclosureButton>
      {isOpen && (
        <ul aria-label={t('agents.tab')} className="mb-1 ml-1.5 border-l border-border pl-3.5">
          {agents.map((task) => (
            <li key={task.taskId}>
              <AgentRow id={task.taskId} task={task} title={nameTask(task)} />
            </li>
          ))}
        </ul>
      )}
    </div>
  )
})

/**
 * Each name is also the end of a translation key, agents.group.<name>. A new one needs an entry in
 * the table below too, or its agents would be missing from the summary.
 */
type Group = 'done' | 'pending' | 'problem' | 'running' | 'stopped' | 'waiting'

/** What a person has to see stands in a colour. */
const groups: readonly { name: Group; tone?: Tone }[] = [
  { name: 'waiting', tone: 'warning' },
  { name: 'running' },
  { name: 'done' },
  { name: 'problem', tone: 'error' },
  { name: 'stopped' },
  { name: 'pending' },
]

/**
 * The order matters: an ended task never counts as waiting, even with pendingApproval set, and a
 * waiting one is told before its phase is looked at.
 */
function groupOf({ status, phase, pendingApproval }: TaskSummary): Group {
  if (status === 'completed') return 'done'
  if (status === 'failed') return 'problem'
  if (status === 'cancelled') return 'stopped'
  if (pendingApproval) return 'waiting'
  return phase === 'queued' ? 'pending' : 'running'
}
