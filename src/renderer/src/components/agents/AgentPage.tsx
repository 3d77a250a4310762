/*
 * Shows one agent's page: a header with its state and a stop button, then its transcript, its
 * errors and the files changed in its own copy of the folder. The task comes from the parent as a
 * prop, while the messages are read here through a reading made for this task.
 */
import type { TaskSummary } from '@loomdesk/ipc/areas/task'
import { ArrowLeft } from 'lucide-react'
import { useState } from 'react'
import { Transcript } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { IconButton, InlineError, ScrollArea, Skeleton } from '../ui/index.ts'
import { isAtWork } from './sessionTasks.ts'
import { createTaskReading } from './taskReading.ts'
import { nameTask, StopTask, TaskFacts, TaskMark } from './TaskFacts.tsx'

/** What one agent was asked, what it has done so far, and what it has answered. */
export function AgentPage({ task, onBack }: { task: TaskSummary; onBack(): void }) {
  const { t } = useTranslation()
  const { taskId, parentSessionId: sessionId, errorMessage, copy } = task
  // Made once per mount, with the ids of that moment. Another task in the same mounted page would
  // still show the old messages, so the caller must give each task its own key.
  const [transcript] = useState(() =>
    createTaskReading(taskId, () => invoke('task:readMessages', { sessionId, taskId })),
  )
  // `value` is undefined until the first answer, which is what keeps the skeleton on screen.
  const { value, error } = useStore(transcript)
  // The task shows its error below, in the person's language.
  const messages = value?.filter(({ metadata }) => metadata?.kind !== 'agent_error')
  // The error of the reading and the error of the task are independent, so both can show. Neither
  // hides messages that are there.
  return (
    <div className="flex h-full flex-col">
      <header className="flex items-center gap-2 border-b border-border py-1 pr-2 pl-1">
        <IconButton icon={ArrowLeft} label={t('agents.back')} onClick={onBack} />
        <TaskMark task={task} />
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-medium">{nameTask(task)}</h2>
          <p className="truncate text-secondary text-muted tabular-nums">
            <TaskFacts task={task} />
          </p>
        </div>
        <StopTask task={task} />
      </header>
      <ScrollArea aria-label={task.title} className="flex min-h-0 flex-1 flex-col gap-2 p-4">
        {!messages && !error && <Skeleton className="h-24" />}
        {messages && <Transcript caller={{ sessionId, taskId }} messages={messages} isLive={isAtWork(task)} />}
        {error && <InlineError>{t('agents.unreadable', { error })}</InlineError>}
        {errorMessage && <InlineError>{translateEngineText(errorMessage)}</InlineError>}
        {copy && <AgentCopy copy={copy} />}
      </ScrollArea>
    </div>
  )
}

/** The agent's own copy of the folder. Its changes are nowhere else until somebody takes them over. */
function AgentCopy({ copy: { folder, changes } }: { copy: NonNullable<TaskSummary['copy']> }) {
  const { t } = useTranslation()
  // What git lists: the kind of each change, and the file.
  const files = [...changes.matchAll(/^[A-Z]\t(.+)$/gm)].map(([, path = '']) => path)
  // A line "M", tab, "src/a.ts" yields "src/a.ts". Lines that do not begin with one capital letter
  // and a tab are skipped. The path serves as the key, so it has to be unique in the list.
  return (
    <section className="border-t border-border pt-2">
      <p className="text-pretty wrap-anywhere">{t('agents.copy', { folder })}</p>
      <ul className="mt-1 font-mono text-code wrap-anywhere text-muted">
        {files.map((path) => (
          <li key={path}>{showHiddenCharacters(path)}</li>
        ))}
      </ul>
    </section>
  )
}
