/*
 * Shows work handed to a subagent as a row that opens to its request and its result. SubagentRow
 * starts from the tool call in the conversation and looks for the task that belongs to it; once
 * there is one, AgentRow takes over with the task's own state and facts. Both ways end in
 * Delegation, which lays out the two texts. A task whose texts were shortened is read in full only
 * when its detail is rendered, by WholeTexts.
 */
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { Bot } from 'lucide-react'
import { memo, useContext, useState } from 'react'
import { WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { openedTask, useTask } from '../agents/sessionTasks.ts'
import { TaskFacts } from '../agents/TaskFacts.tsx'
import { createTaskReading } from '../agents/taskReading.ts'
import { Button, InlineError, Pill, ScrollArea } from '../ui/index.ts'
import { Collapsible } from '../ui/Collapsible.tsx'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import type { SubagentEvent, ToolState } from './chatEvent.ts'
import { outputLook, RowHeader } from './toolRows.tsx'

/** Whose calls the rows of a conversation tell of: the agent's of a session, or those of one that works for it. */
export interface Caller {
  sessionId: string
  /**
   * Missing for the session's own agent. It is compared with a task's parentTaskId, so that nested
   * agents find only the tasks they started themselves.
   */
  taskId?: string
}

interface SubagentRowProps {
  event: SubagentEvent
  caller: Caller | undefined
}

/** Work that was handed to another agent. It may go on when the call has long been answered. */
export const SubagentRow = memo(function SubagentRow({ event, caller }: SubagentRowProps) {
  const { t } = useTranslation()
  const { toolCallId, title, state, input, output } = event
  // The call id alone is not enough: session and parent task must fit as well. Without a caller
  // the session compares with undefined, and the row stays with what the call tells.
  const task = useTask(
    (one) =>
      one.toolCallId === toolCallId && one.parentSessionId === caller?.sessionId && one.parentTaskId === caller.taskId,
  )
  if (task) return <AgentRow id={toolCallId} task={task} title={title} />
  // Only the call is known here, so the pill speaks of an answered call and nothing is said of
  // later work.
  const facts = state === 'ok' && <Pill>{t('tool.subagentDone')}</Pill>
  return (
    <Collapsible
      id={toolCallId}
      header={
        <RowHeader icon={Bot} state={state} facts={facts}>
          {title}
        </RowHeader>
      }
    >
      <Delegation request={input} result={output} />
    </Collapsible>
  )
})

/** An agent of which more is known than the call that has started it. The id is that of its row. */
export function AgentRow({ id, task, title }: { id: string; task: TaskSummary; title: string }) {
  return (
    <Collapsible
      id={id}
      header={
        <RowHeader icon={Bot} state={stateOf(task)} details={<TaskFacts task={task} />}>
          {title}
        </RowHeader>
      }
    >
      <TaskDetail task={task} />
    </Collapsible>
  )
}

/**
 * An ended status wins over the phase. For a task that has not ended, the phase separates queued
 * from running, and whatever is not queued counts as running.
 */
function stateOf({ status, phase }: TaskSummary): ToolState {
  if (status === 'completed') return 'ok'
  if (status === 'failed') return 'error'
  if (status === 'cancelled') return 'cancelled'
  return phase === 'queued' ? 'queued' : 'running'
}

/**
 * An empty text is treated like a missing one, hence || and not ??: both get a placeholder that
 * says so.
 */
function Delegation({ request, result }: { request: string | undefined; result: string | undefined }) {
  const { t } = useTranslation()
  return (
    <dl className="divide-y divide-border">
      {[
        [t('tool.delegationRequest'), request || t('tool.notReported')] as const,
        [t('tool.delegationResult'), result || t('tool.noOutput')] as const,
      ].map(([label, text]) => (
        <div key={label}>
          <dt className="px-3 pt-2 text-secondary text-subtle">{label}</dt>
          <dd>
            <ScrollArea aria-label={label} className={outputLook}>
              {text}
            </ScrollArea>
          </dd>
        </div>
      ))}
    </dl>
  )
}

/** What was asked and answered, and the way to all that the agent has done. */
function TaskDetail({ task }: { task: TaskSummary }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  return (
    <>
      {task.detailTruncated ? <WholeTexts task={task} /> : <TaskTexts task={task} />}
      {workbench && (
        <div className="border-t border-border p-2">
          <Button
            size="sm"
            variant="secondary"
            onClick={() => {
              // Set before the panel opens, so that the panel finds the task already chosen.
              openedTask.set(task.taskId)
              workbench.openPanel('tasks')
            }}
          >
            {t('agents.open')}
          </Button>
        </div>
      )}
    </>
  )
}

/** Lists carry long texts without their middle. */
function WholeTexts({ task }: { task: TaskSummary }) {
  const { t } = useTranslation()
  const { taskId, parentSessionId: sessionId } = task
  // The initializer runs once per mount, so re-rendering keeps the same reading. It stays with the
  // task of the first render.
  const [reading] = useState(() => createTaskReading(taskId, () => invoke('task:get', { sessionId, taskId })))
  const { value, error } = useStore(reading)
  // Until the whole task has arrived, and also when reading fails, the shortened texts stay in
  // view; the error is added below them.
  return (
    <>
      <TaskTexts task={value ?? task} />
      {error !== null && <InlineError className="px-3 pb-2">{t('agents.unreadable', { error })}</InlineError>}
    </>
  )
}

function TaskTexts({ task: { taskDescription, resultText, errorMessage } }: { task: TaskSummary }) {
  // The error stands above whatever result there is, with a blank line between. If both are
  // missing, the joined text is empty and Delegation shows its placeholder.
  const error = errorMessage && translateEngineText(errorMessage)
  return <Delegation request={taskDescription} result={[error, resultText].filter(Boolean).join('\n\n')} />
}
