/*
 * Switches between the list of a session's agents and the page of one of them. Which one is open
 * lives in the shared `openedTask`, not in the panel: rows set it, the back button clears it, and
 * AgentsLine clears it before it opens the panel.
 */
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { ChevronRight } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { EmptyState, Icon } from '../ui/index.ts'
import { AgentPage } from './AgentPage.tsx'
import { arrangeTasks } from './arrangeTasks.ts'
import { openedTask, useSessionTasks } from './sessionTasks.ts'
import { nameTask, StopTask, TaskFacts, TaskMark } from './TaskFacts.tsx'

/** The agents that work for the one of the session, and all that the opened one has done. */
export function AgentsPanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const tasks = useSessionTasks(sessionId)
  const openedId = useStore(openedTask)
  // An id that is not among this session's tasks finds nothing, and the panel falls back to the
  // list.
  const opened = tasks.find(({ taskId }) => taskId === openedId)
  // The key remounts the page for another task. AgentPage creates its transcript reading only on
  // mount and would otherwise keep the previous one.
  if (opened) return <AgentPage key={opened.taskId} task={opened} onBack={() => openedTask.set(undefined)} />
  if (tasks.length === 0) return <EmptyState title={t('agents.none')} description={t('agents.noneHint')} />
  // Each level indents by 20 pixels, so a task at depth 2 starts 40 pixels in.
  return (
    <ul className="divide-y divide-border">
      {arrangeTasks(tasks).map(({ task, depth }) => (
        <li key={task.taskId} style={{ paddingLeft: depth * 20 }}>
          <TaskRow task={task} onOpen={() => openedTask.set(task.taskId)} />
        </li>
      ))}
    </ul>
  )
}

function TaskRow({ task, onOpen }: { task: TaskSummary; onOpen(): void }) {
  // `relative` makes the row the box that the button's stretched `after` area fills.
  return (
    <div className="relative flex items-center gap-1 pr-2 transition-colors hover:bg-fg/4">
      {/* Takes clicks on the whole row. The other button lies above it. */}
      <button
        type="button"
        onClick={onOpen}
        className="focus-ring flex min-h-11 min-w-0 flex-1 cursor-default items-center gap-2 py-1 pl-3 text-left -outline-offset-2 after:absolute after:inset-0"
      >
        <TaskMark task={task} />
        <span className="min-w-0 flex-1">
          <span className="block truncate">{nameTask(task)}</span>
          <span className="block truncate text-secondary text-muted tabular-nums">
            <TaskFacts task={task} />
          </span>
        </span>
      </button>
      <span className="relative">
        <StopTask task={task} />
      </span>
      <Icon icon={ChevronRight} size="sm" className="text-subtle" />
    </div>
  )
}
