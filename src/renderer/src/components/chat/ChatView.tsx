/*
 * Draws the conversation of one session: a virtual list of rows, with notices and search above it,
 * and the turn's state, the queue and the composer below. The session's store gives the timeline,
 * which gains the rows of agents and an unsent message's error before the list draws it. Answers
 * and requests from rows go back through one handlers object to the store or the main process.
 * Links, search and the bars move the list by looking up a row's place in the timeline. The
 * reading place and the opened rows are kept outside the component, so that they are there on the
 * next visit.
 */
import type { SessionSearchHit } from '@loomdesk/ipc/areas/session'
import { ArrowDown, CornerRightUp } from 'lucide-react'
import {
  memo,
  useCallback,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ReactNode,
} from 'react'
import { Virtuoso, type IndexLocationWithAlign } from 'react-virtuoso'
import { Part } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { LineAboveComposer } from '../../contributions/LineAboveComposer.tsx'
import { draftOf } from '../sessions/sessionDrafts.ts'
import { OriginLine } from '../continuations/OriginLine.tsx'
import { folderNameOf } from '../folders/paths.ts'
import { isWaitingHumanInteraction, useSession, type RunRecord } from '../sessions/index.ts'
import { Button, cn, EmptyState, Icon, IconButton, InlineError, NoticeLine } from '../ui/index.ts'
import { OpenRowsContext } from '../ui/Collapsible.tsx'
import { WindowDrawnContext } from '../ui/windowDrawn.ts'
import { getToolPresenter, readableToolName } from '../../contributions/toolPresenter.ts'
import { openRowId, summarizeTranscript, timelineIndexOfEvent } from './activity.ts'
import { appendToProject } from './appendToProject.ts'
import { usePublishChatActions } from './chatActions.ts'
import { exportDiagnostics } from './exportDiagnostics.ts'
import type { AssistantEvent, ChatEvent, UserEvent } from './chatEvent.ts'
import { ChatEventRow, type RowHandlers } from './ChatEventRow.tsx'
import { findLeftConversation, type ReadingPlace } from './leftConversations.ts'
import { linkedMessage } from './linkedMessage.ts'
import { markMatch } from './markMatch.ts'
import { findMatchedRow } from './matchedRow.ts'
import { QueueBar } from './QueueBar.tsx'
import { rowKey } from './rowKeys.ts'
import { SearchBar } from './SearchBar.tsx'
import { SessionNotices } from './SessionNotices.tsx'
import { TurnLine, useLiveAction, useWorkElsewhere } from './TurnLine.tsx'
import { useTimelineWithAgents } from './ultraAgents.ts'
import { useFirstPicture } from './useFirstPicture.ts'
import { ConversationContext, useSessionChat } from './useSessionChat.ts'
import { useStickToBottom } from './useStickToBottom.ts'
import { useIsAbove } from './useIsAbove.ts'
import { useVisibleRows } from './useVisibleRows.ts'

export interface ChatViewProps {
  sessionId: string
  /** Rows offer to open files only with it. A path may end in ":<line>". */
  onOpenFile?: (path: string) => void
  /** Errors that can be mended there offer it. */
  onOpenProvider?: () => void
  /** A conversation that is full offers it, for the same folder. */
  onNewSession?: (folder?: string) => void
  /** Draws what stands below the conversation. */
  composer?: (host: ComposerHost) => ReactNode
}

/** What the conversation does for its composer. */
export interface ComposerHost {
  sessionId: string
  /** To be called when a message leaves, so that the person sees it. */
  onSend(): void
}

/** The conversation of a session, with its composer. Another session begins anew. */
export function ChatView(props: ChatViewProps) {
  // The key makes React drop the whole component with its state and refs when the session changes.
  // The cleanup of the old one then stores where its reader was.
  return <Conversation key={props.sessionId} {...props} />
}

function Conversation({ sessionId, onOpenFile, onOpenProvider, onNewSession, composer }: ChatViewProps) {
  const { t } = useTranslation()
  const { chat, store } = useSessionChat(sessionId)
  const { run, events } = chat
  // Looked up once and then changed in place: the cleanup below writes the reading place to it,
  // and the rows keep in it what is open.
  const [left] = useState(() => findLeftConversation(sessionId))
  const linkedId = useStore(linkedMessage, (link) => (link?.sessionId === sessionId ? link.messageId : undefined))
  // Settled at the first draw, since the list takes a starting place just once. A link wins over
  // the place that was left. Links that come later are followed by the effect further down.
  const [place] = useState(linkedId === undefined ? left.place : { messageId: linkedId })
  const notSent = useStore(draftOf(sessionId), ({ notSent }) => notSent)
  const [isSummaryOpen, setSummaryOpen] = useState(false)
  const [search, setSearch] = useState<OpenSearch | null>(null)
  const searchField = useRef<HTMLInputElement>(null)
  const { list, scroller, setScroller, isAtEnd, handleHeightChange, scrollToBottom, scrollToRow, findTopRow } =
    useStickToBottom({ beginsAtEnd: !place })
  useLayoutEffect(
    () => () => {
      // A layout cleanup runs while the rows are still on the page; after a passive one there
      // would be nothing left to measure. The key is stored beside the index so that the next
      // visit can tell whether the same row is still there. No top row means that the reader was
      // at the end, and the next visit begins there.
      const row = findTopRow()
      left.place = row && { ...row, key: rowKey(store.getState().timeline, row.index) }
    },
    [left, store, findTopRow],
  )

  const told = useTimelineWithAgents(sessionId, chat.timeline)
  const timeline = useMemo((): readonly ChatEvent[] => {
    // Compared with null, so that a failure with an empty message still gets its row. The row
    // joins the timeline alone and not the events, which keeps it out of the summary, the search
    // and the diagnostics.
    if (notSent === null) return told
    return [...told, { kind: 'error', id: 'composer-send-error', failure: { message: notSent }, notSent: true }]
  }, [told, notSent])

  const frame = useRef<HTMLDivElement>(null)
  const isWindowDrawn = useContext(WindowDrawnContext)
  // A failed reading counts as ready too, so that rows which are already known stand below the
  // error instead of nothing.
  const isReady = isWindowDrawn && (chat.hydrated || chat.readError !== null)
  const { rows, firstRow, isDrawn } = useFirstPicture({ timeline, isReady, beginsAtEnd: !place, frame })

  const { projectPath, projectId } = useSession(sessionId) ?? {}
  // Made anew just when one of its dependencies changes. An object made with each draw would
  // defeat the memo of the rows, and while the agent writes, the whole conversation would be drawn
  // with each word.
  const handlers = useMemo((): RowHandlers => {
    // The answered card takes the focus with it. The keyboard stays in the conversation.
    const keepFocus = () => {
      // The body has the focus when the focused element was taken off the page. Somebody who has
      // moved on to the composer meanwhile is left there.
      if (document.activeElement === document.body) scroller.current?.focus({ preventScroll: true })
    }
    return {
      caller: { sessionId },
      project: projectPath && folderNameOf(projectPath),
      onOpenFile,
      onOpenProvider,
      onNewSession: onNewSession && (() => onNewSession(projectPath)),
      onRetry: (withoutImages) => invoke('session:retry', { sessionId, withoutImages }),
      onPrune: () => invoke('session:pruneHistory', { sessionId }),
      // The focus is looked after just when the answer has arrived. A rejection passes through to
      // the card, which is still there to tell it.
      onResolveApproval: (answer) => store.resolveApproval(answer).then(keepFocus),
      onResolveQuestion: (questionId, answer) => store.resolveQuestion(questionId, answer).then(keepFocus),
    }
  }, [sessionId, onOpenFile, onOpenProvider, onNewSession, projectPath, store, scroller])

  // A reply that is still being written is passed over, so that no half of one is appended to the
  // project. The one before it is taken instead.
  const lastReply = events.findLast((row): row is AssistantEvent => row.kind === 'assistant' && !row.streaming)
  usePublishChatActions({
    sessionId,
    available: ['search', 'toggleSummary', 'exportDiagnostics', ...(projectId ? (['appendToProject'] as const) : [])],
    enabled: { search: true, toggleSummary: true, exportDiagnostics: true, appendToProject: lastReply !== undefined },
    summaryOpen: isSummaryOpen,
    handlers: {
      // With the bar already open, its text is selected for a new search. Otherwise place and
      // focus are noted first, before the field can take the focus.
      search: () => (search ? searchField.current?.select() : setSearch(leavePlace())),
      toggleSummary: () => setSummaryOpen((isOpen) => !isOpen),
      exportDiagnostics: () => exportDiagnostics(sessionId, events),
      // Both assertions rest on what is published above: the action is available with a project
      // and enabled with a whole reply.
      appendToProject: () => void appendToProject(projectId!, lastReply!.markdown),
    },
  })

  // Drawn again only when it changes by itself, not with each word that the agent writes.
  const drawnComposer = useMemo(
    () => composer?.({ sessionId, onSend: () => scrollToBottom() }),
    [composer, sessionId, scrollToBottom],
  )

  const jumpTo = (id: string) => {
    // Answers -1 for an id that has no row any more, and then the list stays where it is.
    const index = timelineIndexOfEvent(timeline, id)
    if (index !== -1) scrollToRow(index)
  }
  const leavePlace = () => ({ place: findTopRow(), focused: document.activeElement })
  /** Answers the place of its row, or -1, as the next one does. */
  const findMessage = (messageId: string, query = '') => {
    // The match is looked for among the single events and then turned into a row of the timeline,
    // where several events can stand together in one activity.
    const row = findMatchedRow(events, messageId, query)
    return row ? timelineIndexOfEvent(timeline, row.id) : -1
  }
  const showMessage = (messageId: string, query = '') => {
    const index = findMessage(messageId, query)
    // An index of -1 gives undefined here, so a message that is not found opens nothing, moves
    // nothing and is answered with -1.
    const shown = timeline[index]
    // Opened before the list moves, because a closed activity does not draw the row that is looked
    // for.
    if (shown?.kind === 'activity') left.openRows.setOpen(openRowId(shown), true)
    if (shown) scrollToRow(index)
    return shown ? index : -1
  }
  const showMatch = (hit: SessionSearchHit | undefined, query: string) =>
    markMatch(scroller.current, hit ? showMessage(hit.messageId, query) : -1, query)
  // An effect event sees the newest timeline without being a dependency, so the effect does not
  // run with each new row. Clearing the link keeps it from being followed twice, and lets the same
  // message be linked again.
  const showLinked = useEffectEvent((messageId: string) => {
    showMessage(messageId)
    linkedMessage.set(undefined)
  })
  // Waits for the first picture, as a row can be scrolled to once the list is there. When the list
  // has already begun at the linked message, this still opens the activity around it.
  useEffect(() => {
    if (isDrawn && linkedId !== undefined) showLinked(linkedId)
  }, [isDrawn, linkedId])
  // Returning puts back the place and the focus from before the search. Without it, the reader
  // stays at the match and the focus goes to the conversation.
  const closeSearch = (returns: boolean) => {
    markMatch(null, -1, '')
    setSearch(null)
    // No stored place means that the reader was at the end. The end may have moved since then, so
    // it is looked up anew.
    if (returns && search?.place) list.current?.scrollToIndex({ ...search.place, align: 'start' })
    else if (returns) scrollToBottom()
    // The element that had the focus may have left the page during the search, for example a
    // button in a row that is no longer drawn.
    const focused = returns && search?.focused?.isConnected ? search.focused : scroller.current
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
  const { isVisible, observe } = useVisibleRows(scroller)
  // What the application has begun by itself has no words to show.
  const promptIndex = timeline.findLastIndex((row) => row.kind === 'user' && row.label === undefined && row.text !== '')
  // The cast hides that there may be no prompt: an index of -1 gives undefined, which is checked
  // before the strip is drawn.
  const lastPrompt = timeline[promptIndex] as UserEvent | undefined
  // Before the list is there, -1 stands for no row to watch.
  const isPromptAbove = useIsAbove(scroller, isReady ? promptIndex : -1)
  // The list counts from firstItemIndex, so the index is a place in the whole timeline and not in
  // the rows handed over. With a first row of 80 and 20 rows, the last index is 99, which is the
  // end of a timeline of 100.
  const renderRow = (index: number, event: ChatEvent) => (
    <Row
      event={event}
      handlers={handlers}
      isFirst={index === 0}
      isLast={index === timeline.length - 1}
      observe={isCard(event) ? observe : undefined}
    />
  )

  return (
    <OpenRowsContext value={left.openRows}>
      <div className="@container flex h-full min-h-0 min-w-0 flex-1 flex-col">
        <SessionNotices
          sessionId={sessionId}
          isFolderGone={chat.isFolderGone}
          damagedPaths={chat.damagedPaths}
          onLookAgain={store.reload}
        />
        {isSummaryOpen && <Summary events={events} />}
        {search && (
          <SearchBar
            sessionId={sessionId}
            ref={searchField}
            revision={run.revision}
            onShow={showMatch}
            onClose={closeSearch}
          />
        )}
        <div ref={frame} className="relative min-h-0 flex-1">
          {isReady && lastPrompt && isPromptAbove && (
            <LastPromptStrip
              text={lastPrompt.text}
              makesRoom={isWaitingHumanInteraction(run)}
              onClick={() => jumpTo(lastPrompt.id)}
            />
          )}
          {isReady && timeline.length > 0 && (
            <Virtuoso
              ref={list}
              scrollerRef={setScroller}
              role="log"
              aria-live="off"
              aria-label={t('chat.conversationLog')}
              // The list sets its own outline, which would hide the focus ring.
              style={{ outline: undefined }}
              // The scrollbar must not push the rows away from the composer's column.
              className={cn(
                'focus-ring h-full -outline-offset-2 [scrollbar-gutter:stable_both-edges]',
                place ? neverHidden : !isDrawn && withoutRest,
              )}
              data={rows}
              firstItemIndex={firstRow}
              {...(place
                ? { initialTopMostItemIndex: findPlace(timeline, place, findMessage) }
                : { initialItemCount: rows.length })}
              computeItemKey={(index) => rowKey(timeline, index)}
              itemContent={renderRow}
              components={listParts}
              defaultItemHeight={80}
              // Without this, the list learns of new sizes one frame late, and the end would lie beyond its rows.
              skipAnimationFrameInResizeObserver
              increaseViewportBy={isDrawn ? nearbyRows : place ? 0 : 1e9}
              totalListHeightChanged={handleHeightChange}
            />
          )}
          {chat.hydrated && timeline.length === 0 && chat.damagedPaths.length === 0 && !run.busy && (
            <EmptyConversation sessionId={sessionId} />
          )}
          {chat.readError !== null && (
            <InlineError
              className="absolute inset-x-0 top-0 mx-auto max-w-180 rounded-block border border-border bg-raised px-4 py-2 shadow-float"
              onRetry={() => store.reload()}
            >
              {t('chat.readFailed', { error: chat.readError })}
            </InlineError>
          )}
          {!isAtEnd && timeline.length > 0 && (
            <IconButton
              icon={ArrowDown}
              label={t('chat.jumpToEnd')}
              variant="secondary"
              className="absolute bottom-2 left-1/2 -translate-x-1/2 rounded-full bg-raised shadow-float"
              onClick={() => scrollToBottom('smooth')}
            />
          )}
        </div>
        <div className="mx-auto w-full max-w-188 px-4 pb-[max(12px,env(safe-area-inset-bottom))]">
          <TurnLine sessionId={sessionId} run={run} />
          <LineAboveComposer sessionId={sessionId} className="not-empty:mb-2">
            <WaitingBar run={run} isVisible={isVisible} onShow={jumpTo} />
          </LineAboveComposer>
          <QueueBar sessionId={sessionId} queued={run.queued} isAtRest={run.turn === null} />
          <ConversationContext value={store}>{drawnComposer}</ConversationContext>
        </div>
        <AgentStatus sessionId={sessionId} run={run} />
      </div>
    </OpenRowsContext>
  )
}

/**
 * What is needed to undo a search. It is noted when the bar opens, and null in the state means
 * that the bar is closed.
 */
interface OpenSearch {
  /** Where the person was reading. Nothing at the end. */
  place: Pick<ReadingPlace, 'index' | 'offset'> | undefined
  focused: Element | null
}

/**
 * These rows wait for an answer. They alone are observed, so the waiting bar can ask just about
 * them whether they are in sight.
 */
function isCard({ kind }: ChatEvent): boolean {
  return kind === 'approval' || kind === 'question'
}

/** In pixels beyond the edges. */
const nearbyRows = { top: 800, bottom: 400 }

/** The list hides its rows until it is sure of their place, which takes half a second while an agent writes. */
const neverHidden = '[&_[data-testid=virtuoso-item-list]]:visible!'
/** The list also keeps room for rows that it has not measured, although they are there. */
const withoutRest = '[&_[data-testid=virtuoso-item-list]]:pb-0!'

/**
 * Says where the list begins. A linked message comes to the middle and a place that was left to
 * the top, moved by its stored offset; when either cannot be found, the list begins at the end.
 */
function findPlace(
  timeline: readonly ChatEvent[],
  place: ReadingPlace | { messageId: string },
  findMessage: (messageId: string) => number,
): IndexLocationWithAlign {
  if ('messageId' in place) {
    const index = findMessage(place.messageId)
    return index === -1 ? { index: 'LAST', align: 'end' } : { index, align: 'center' }
  }
  // An index alone is not enough. If the oldest messages were removed, row 12 is now another one;
  // its key differs, and the stored offset would mean nothing there.
  const isThere = place.key === rowKey(timeline, place.index)
  return isThere ? { ...place, align: 'start' } : { index: 'LAST', align: 'end' }
}

/**
 * Kept outside the component because React takes a function made with each draw for another
 * component, and would build the footer anew each time.
 */
const listParts = { Footer: () => <div className="h-6" /> }

/** Rows that stand close to the one before: they are one train of thought. */
const compactKinds: ReadonlySet<ChatEvent['kind']> = new Set([
  'assistant',
  'turn-stamp',
  'activity',
  'reasoning',
  'tool-bash',
  'tool-search',
  'tool-catalog',
  'tool-edit',
  'subagent',
  'notice',
  'ultra-agents',
])

interface RowProps {
  event: ChatEvent
  handlers: RowHandlers
  isFirst: boolean
  /** What its turn took is always in sight. */
  isLast: boolean
  /** Given for rows of which the view tells when they are out of sight. */
  observe: ReturnType<typeof useVisibleRows>['observe'] | undefined
}

/**
 * The memo holds as long as the event, the handlers and observe keep their identity. When a row is
 * added, the former last row is drawn once more because isLast changes.
 */
const Row = memo(function Row({ event, handlers, isFirst, isLast, observe }: RowProps) {
  const { t } = useTranslation()
  const { id, kind } = event
  // React calls a ref function again whenever its identity changes. Keeping it by id and observe
  // avoids observing the same element with each draw.
  const watch = useCallback((element: HTMLElement) => observe?.(id, element), [id, observe])
  return (
    <article
      ref={watch}
      data-last={isLast || undefined}
      aria-label={`${t('chat.timelineEntry')}: ${t(`chat.entryKinds.${kind}`)}`}
      className={cn(
        'group/entry relative mx-auto max-w-188 px-4',
        compactKinds.has(kind) ? 'py-1' : 'py-2',
        kind === 'user' && 'pt-6',
        isFirst && 'pt-8',
      )}
    >
      {isFirst && handlers.caller && <OriginLine sessionId={handlers.caller.sessionId} />}
      <Part>
        <ChatEventRow event={event} handlers={handlers} />
      </Part>
    </article>
  )
})

/** Stands at the top while the prompt that everything below answers is out of sight. */
function LastPromptStrip({ text, makesRoom, onClick }: { text: string; makesRoom: boolean; onClick(): void }) {
  // The button is named by the full text, since the visible one is cut off at the end of the line.
  // While something waits for an answer, makesRoom hides the strip under the low variant.
  return (
    <div
      className={cn(
        'absolute inset-x-0 top-0 z-10 animate-fade border-b border-border bg-canvas',
        makesRoom && 'low:hidden',
      )}
    >
      <button
        type="button"
        aria-label={text}
        onClick={onClick}
        className="focus-ring mx-auto flex h-control-lg w-full max-w-188 items-center gap-2 px-4 text-left text-muted transition-colors hover:text-fg"
      >
        <Icon icon={CornerRightUp} size="sm" className="text-subtle" />
        <span className="truncate">{text}</span>
      </button>
    </div>
  )
}

/** Names what waits for the person while none of it is in sight. */
function WaitingBar({
  run,
  isVisible,
  onShow,
}: {
  run: RunRecord
  /**
   * Takes the same ids as onShow, those of the events in the timeline. The ids built below have to
   * agree with them, or the bar would show beside a visible card and its button would lead
   * nowhere.
   */
  isVisible(id: string): boolean
  onShow(id: string): void
}) {
  const { t } = useTranslation()
  // The first approval stands for all approvals, while every question is listed. With approvals a
  // and b and a question q, the cards are a and q, and the bar names a. An approval is named by
  // its command, else by the target of its tool, else by the tool's readable name.
  const cards = [
    ...run.approvals.slice(0, 1).map(({ approvalId, toolName, command, input }) => ({
      id: `approval-${approvalId}`,
      label: t('chat.waitingApproval', {
        tool: command ?? getToolPresenter(toolName).target?.(input) ?? readableToolName(toolName),
      }),
    })),
    ...run.questions.map(({ questionId }) => ({ id: `question-${questionId}`, label: t('chat.waitingQuestion') })),
  ]
  const [waiting] = cards
  // One card in sight is enough to keep the bar away, even when it is not the one that the bar
  // would name.
  if (!waiting || cards.some(({ id }) => isVisible(id))) return null
  return (
    <NoticeLine
      tone="warning"
      action={
        <Button size="sm" variant="secondary" onClick={() => onShow(waiting.id)}>
          {t('chat.waitingShow')}
        </Button>
      }
    >
      {waiting.label}
    </NoticeLine>
  )
}

/**
 * Shows where the conversation comes from by itself, because this line otherwise belongs to the
 * first row, which does not exist here. The folder is left out until the session is known.
 */
function EmptyConversation({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const session = useSession(sessionId)
  return (
    <div className="absolute inset-x-0 bottom-0 mx-auto max-w-188 px-4">
      <EmptyState
        className="px-0"
        title={t('chat.emptyTitle')}
        description={session && t('chat.emptyDescription', { folder: session.workspaceRoot })}
      />
      <OriginLine sessionId={sessionId} />
    </div>
  )
}

/**
 * Counts the events and not the rows of the timeline, so that calls gathered in one activity are
 * counted one by one.
 */
function Summary({ events }: { events: readonly ChatEvent[] }) {
  const { t } = useTranslation()
  const { userMessages, assistantMessages, toolCalls, toolErrors, lastPrompt } = summarizeTranscript(events)
  return (
    <div className="border-b border-border bg-surface">
      <div className="mx-auto max-w-188 px-4 py-2 text-muted tabular-nums">
        <p>
          {t('chat.transcriptSummaryCounts', {
            users: userMessages,
            assistants: assistantMessages,
            tools: toolCalls,
            errors: toolErrors,
          })}
        </p>
        {lastPrompt && (
          <p title={lastPrompt} className="truncate">
            {t('chat.transcriptLastPrompt')}: {lastPrompt}
          </p>
        )}
      </div>
    </div>
  )
}

/** Tells those who hear the page how the agent's work goes. The conversation itself is never read out by itself. */
function AgentStatus({ sessionId, run }: { sessionId: string; run: RunRecord }) {
  const { t } = useTranslation()
  const action = useLiveAction(run)
  const elsewhere = useWorkElsewhere(sessionId, run)
  // The order decides what is told. A turn that runs here comes first, then work in another
  // process, and after these the outcome of the last turn, a failure before anything else. With
  // none of them the text is empty, so opening an old conversation announces nothing.
  const status = () => {
    // Until the run has an activity or waits for the person, just the start is told, even if there
    // is already an action to name.
    const isTold = run.activity !== null || isWaitingHumanInteraction(run)
    if (run.turn) return isTold && action ? t('chat.agentProgress', { action }) : t('chat.agentStarted')
    if (elsewhere) return elsewhere
    if (run.turnError !== null) return t('chat.agentFailed')
    if (!run.lastTurn) return ''
    return run.lastTurn.wasStopped ? t('chat.agentStopped') : t('chat.agentFinished')
  }
  return (
    <output aria-label={t('chat.agentStatus')} aria-atomic className="sr-only">
      {status()}
    </output>
  )
}
