import type { ApprovalAnswer } from '@loomdesk/ipc/areas/approval'
import type { TFunction } from 'i18next'
import { memo } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { activityNarration } from './activity.ts'
import { ApprovalCard } from './ApprovalCard.tsx'
import type { ActivityEvent, ChatEvent, ToolEvent } from './chatEvent.ts'
import { DisclosureButton, useDisclosure } from './Collapsible.tsx'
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
import { presenterOfKind } from './toolPresenter.ts'
import { SubagentRow, ToolBashRow, ToolCatalogRow, ToolEditRow, ToolSearchRow } from './toolRows.tsx'

/** What rows can ask for. It keeps its identity, so that rows are drawn again only for what they show. */
export interface RowHandlers {
  /** The name of the session's project. */
  project?: string | undefined
  onOpenFile?: (path: string) => void
  onOpenProviders?: () => void
  /** Rejects when the model cannot be asked again. */
  onRetry(withoutImages: boolean): Promise<void>
  /** Both reject when the answer did not arrive. */
  onResolveApproval(answer: Omit<ApprovalAnswer, 'sessionId'>): Promise<void>
  onResolveQuestion(questionId: string, answer: string): Promise<void>
}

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
      return <SubagentRow event={event} />
    case 'turn-stamp':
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
    case 'error':
      return <ErrorRow event={event} handlers={handlers} />
  }
}

/** The agent's work between two things that are said, as one quiet line. */
const ActivityRow = memo(function ActivityRow({ event, handlers }: { event: ActivityEvent; handlers: RowHandlers }) {
  const { t } = useTranslation()
  const calls = event.events.filter((row): row is ToolEvent => 'toolCallId' in row)
  const failed = calls.filter(({ state }) => state === 'error' || state === 'orphaned').length
  // Narrations may come before the first call, whose id stays the same in the stored transcript.
  const [isOpen, toggle] = useDisclosure(`activity-${calls[0]?.toolCallId}`)
  return (
    <div>
      <DisclosureButton isOpen={isOpen} onClick={toggle}>
        <span className="truncate">{activityNarration(event) ?? describeWork(calls, t)}</span>
        <span className="ml-auto shrink-0 pl-2 text-secondary text-subtle tabular-nums">
          {failed > 0 && <span className="text-error">{t('work.failed', { count: failed })} · </span>}
          {t('work.steps', { count: calls.length })}
        </span>
      </DisclosureButton>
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

/** For work that the agent did without a word: "Read files, ran 2 commands". */
function describeWork(calls: readonly ToolEvent[], t: TFunction): string {
  const counts = new Map<string, number>()
  const files = new Set<string>()
  for (const call of calls) {
    const category = categoryOf(call)
    counts.set(category, (counts.get(category) ?? 0) + 1)
    if (call.kind === 'tool-edit') files.add(call.file)
  }
  const parts = [...counts].map(([category, count]) => {
    if (category !== 'edit' || files.size === 0) return t(presenterOfKind(category).done, { count })
    return t('work.edit', { count: files.size, file: [...files][0]?.split('/').at(-1) })
  })
  const text = parts.join(', ')
  return text.charAt(0).toUpperCase() + text.slice(1)
}

const categories = {
  'tool-edit': 'edit',
  'tool-search': 'browser',
  'tool-catalog': 'generic',
  subagent: 'subagent',
} as const

function categoryOf(call: ToolEvent): string {
  return call.kind === 'tool-bash' ? call.category : categories[call.kind]
}
