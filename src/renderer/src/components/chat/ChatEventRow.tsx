/*
 * Chooses the row for an event of the conversation by the event's kind and hands it the callbacks
 * which that row needs. An activity bundles further events: its row draws a summary line and, when
 * open, goes back through the same choice for what it holds, so the two components call each
 * other. What a person asks for in a row leaves through the shared handlers object, and the rows
 * that ask for an answer get promises back.
 */
import type { ApprovalAnswer } from '@loomdesk/ipc/areas/approval'
import { memo } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useDisclosure } from '../ui/Collapsible.tsx'
import { openRowId } from './activity.ts'
import { ApprovalCard } from './ApprovalCard.tsx'
import { BackgroundNoticeRow } from './BackgroundNoticeRow.tsx'
import { CompactionFailedRow, CompactionRow } from './compactionRows.tsx'
import type { ActivityEvent, ChatEvent, ToolEvent } from './chatEvent.ts'
import { ErrorRow } from './ErrorRow.tsx'
import {
  AssistantRow,
  ReasoningRow,
  ReplyFileRow,
  RetryingRow,
  TurnCutRow,
  TurnStampRow,
  UserRow,
} from './messageRows.tsx'
import { QuestionCard } from './QuestionCard.tsx'
import { type Caller, SubagentRow } from './SubagentRow.tsx'
import { ToolBashRow, ToolCatalogRow, ToolEditRow, ToolSearchRow } from './toolRows.tsx'
import { UltraAgentsRow } from './UltraAgentsRow.tsx'
import { WorkLine } from './WorkLine.tsx'

/** What rows can ask for. It keeps its identity, so that rows are drawn again only for what they show. */
export interface RowHandlers {
  /**
   * Without it, a row of ultra agents draws nothing, since it needs the session's id from here.
   */
  caller?: Caller
  /** The name of the session's project. */
  project?: string | undefined
  onOpenFile?: (path: string) => void
  onOpenProvider?: () => void
  onNewSession?: (() => void) | undefined
  /** Removes the oldest messages for good, and rejects when it cannot. */
  onPrune(): Promise<unknown>
  /** Rejects when the model cannot be asked again. */
  onRetry(withoutImages: boolean): Promise<void>
  /** Both reject when the answer did not arrive. */
  onResolveApproval(answer: Omit<ApprovalAnswer, 'sessionId'>): Promise<void>
  onResolveQuestion(questionId: string, answer: string): Promise<void>
}

/**
 * There is no default case: a new kind of event needs a case of its own here, or its row stays
 * empty.
 */
export function ChatEventRow({ event, handlers }: { event: ChatEvent; handlers: RowHandlers }) {
  const { t } = useTranslation()
  const { project, onOpenFile, onResolveApproval, onResolveQuestion } = handlers
  switch (event.kind) {
    case 'user':
      return <UserRow event={event} />
    case 'assistant':
      return <AssistantRow event={event} onOpenFile={onOpenFile} />
    case 'reasoning':
      return <ReasoningRow event={event} />
    case 'image':
      return (
        <img src={event.src} alt={t('chat.imageOfReply')} className="max-h-96 rounded-block border border-border" />
      )
    case 'file':
      return <ReplyFileRow path={event.path} label={event.label} onOpenFile={onOpenFile} />
    case 'tool-bash':
      return <ToolBashRow event={event} />
    case 'tool-edit':
      return <ToolEditRow event={event} onOpenFile={onOpenFile} />
    case 'tool-search':
      return <ToolSearchRow event={event} />
    case 'tool-catalog':
      return <ToolCatalogRow event={event} />
    case 'subagent':
      return <SubagentRow event={event} caller={handlers.caller} />
    case 'turn-stamp':
      // The event's fields become the props by their own names, so a field renamed in the event
      // has to be renamed in the row too.
      return <TurnStampRow {...event} />
    case 'turn-cut':
      return <TurnCutRow {...event} />
    case 'activity':
      return <ActivityRow event={event} handlers={handlers} />
    case 'approval':
      return <ApprovalCard request={event} project={project} onResolve={onResolveApproval} />
    case 'question':
      return <QuestionCard question={event} onResolve={onResolveQuestion} />
    case 'retrying':
      return <RetryingRow {...event} />
    case 'notice':
      // Two plain strings are passed instead of the event, so the memo of that row holds even when
      // the event object is made anew.
      return <BackgroundNoticeRow id={event.id} payload={event.payload} />
    case 'ultra-agents':
      return handlers.caller && <UltraAgentsRow event={event} sessionId={handlers.caller.sessionId} />
    case 'compaction-boundary':
      return <CompactionRow {...event} />
    case 'compaction-failed':
      return <CompactionFailedRow event={event} onPrune={handlers.onPrune} />
    case 'error':
      return <ErrorRow event={event} handlers={handlers} />
  }
}

/** The agent's work between two things that are said, as one quiet line. */
const ActivityRow = memo(function ActivityRow({ event, handlers }: { event: ActivityEvent; handlers: RowHandlers }) {
  // Having a toolCallId is what makes a row a call. Of a thought, a command and a spoken line,
  // just the command is counted.
  const calls = event.events.filter((row): row is ToolEvent => 'toolCallId' in row)
  // Open or closed is kept under an id taken from the event, not in this component. The
  // conversation sets the same id open when a message that it has to show lies within the
  // activity.
  const [isOpen, toggle] = useDisclosure(openRowId(event))
  return (
    <div>
      <WorkLine event={event} calls={calls} isOpen={isOpen} onToggle={toggle} onOpenFile={handlers.onOpenFile} />
      {isOpen && (
        <div className="mb-1 ml-1.5 flex flex-col border-l border-border pl-3.5">
          {/* Their places stay the same when the stored transcript replaces them. */}
          {event.events.map((row, index) =>
            row.kind === 'assistant' ? (
              <p key={index} className="py-1 wrap-anywhere whitespace-pre-wrap text-fg">
                {row.markdown.trim()}
              </p>
            ) : (
              <ChatEventRow key={index} event={row} handlers={handlers} />
            ),
          )}
        </div>
      )}
    </div>
  )
})
