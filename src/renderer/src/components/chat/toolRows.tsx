/*
 * Draws the rows of tool calls: commands, edits, web searches and the tool catalogue. Each row is
 * a Collapsible under the id of its call, with the state in its header and the output or results
 * in its body. What a row shows is worked out from its event while it is drawn; only the search
 * row keeps state here, the links that were opened. The rows are memoized, so a changed call must
 * arrive as a new event object.
 */
import { Ban, Check, CircleAlert, CircleDot, ListChecks, Pencil, Search, type LucideIcon } from 'lucide-react'
import { memo, useState, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, Icon, Pill, ScrollArea, StatusMark } from '../ui/index.ts'
import { ChangeCounts } from '../ui/ChangeCounts.tsx'
import { Collapsible } from '../ui/Collapsible.tsx'
import { openWebLink } from '../ui/openWebLink.ts'
import { presenterOfKind, readableToolName } from '../../contributions/toolPresenter.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import type { BashEvent, CatalogEvent, EditEvent, SearchEvent, ToolState } from './chatEvent.ts'
import { DiffBlock } from './DiffBlock.tsx'
import { nameCall } from './toolCalls.ts'
import { readExitCode, readToolOperations, type ToolOperation } from './toolResults.ts'
import { readAtEnd } from './useStickToBottom.ts'

/**
 * ToolStateMark reads this without a fallback, so each ToolState needs an entry. An orphaned call
 * looks the same as a cancelled one, while queued and running differ only in their label.
 */
const stateMarks = {
  running: { tone: 'accent', icon: CircleDot, label: 'tool.running' },
  queued: { tone: 'accent', icon: CircleDot, label: 'tool.queued' },
  cancelled: { tone: 'neutral', icon: Ban, label: 'tool.cancelled' },
  error: { tone: 'error', icon: CircleAlert, label: 'tool.failed' },
  rejected: { tone: 'neutral', icon: Ban, label: 'tool.denied' },
  orphaned: { tone: 'neutral', icon: Ban, label: 'tool.cancelled' },
  ok: { tone: 'success', icon: Check, label: 'tool.succeeded' },
} as const

function ToolStateMark({ state }: { state: ToolState }) {
  const { t } = useTranslation()
  const { tone, icon, label } = stateMarks[state]
  return <StatusMark tone={tone} icon={icon} label={t(label)} className="ml-auto" />
}

interface RowHeaderProps {
  icon: LucideIcon
  state: ToolState
  isMono?: boolean
  /** Text beside the label, or below it where there is little room. */
  details?: ReactNode
  /** Between the label and the state. */
  facts?: ReactNode
  /**
   * A plain string, because it also serves as the title that shows the whole label when it is
   * truncated.
   */
  children: string
}

/**
 * It returns the parts without an element around them, so the header that holds them has to lay
 * them out.
 */
export function RowHeader({ icon, state, isMono = false, details, facts, children }: RowHeaderProps) {
  return (
    <>
      <Icon icon={icon} size="sm" className="text-subtle" />
      <span
        className={cn(
          'grid min-w-0 grid-cols-1 items-center gap-x-2',
          // The label goes first, however long the details are.
          details !== undefined && '@md:grid-cols-[auto_minmax(6rem,1fr)]',
        )}
      >
        <span title={children} className={cn('truncate', isMono && 'font-mono text-code')}>
          {children}
        </span>
        {details && <span className="truncate text-secondary text-subtle tabular-nums">{details}</span>}
      </span>
      {facts}
      <ToolStateMark state={state} />
    </>
  )
}

export const ToolBashRow = memo(function ToolBashRow({ event }: { event: BashEvent }) {
  const { t } = useTranslation()
  // While the call is queued or running, the body follows the end of the output. Afterwards the
  // output of an 'ok' call is shown as it came, and that of any other ending goes through
  // translateEngineText first.
  const { toolCallId, output, state, category } = event
  const command = nameCall(t, event)
  // Only a failed call is searched for an exit code: an operation with the error 'Command exited
  // with code 2' gives 2. Undefined means that no code was told, so the header tests for that and
  // not for a falsy value.
  const code = state === 'error' ? readExitCode(output) : undefined
  return (
    <Collapsible
      id={toolCallId}
      header={
        <RowHeader
          icon={presenterOfKind(category).icon}
          state={state}
          isMono
          facts={code !== undefined && <Pill tone="error">{t('tool.exit', { code })}</Pill>}
        >
          {command}
        </RowHeader>
      }
    >
      {state === 'running' || state === 'queued' ? (
        <LastLines label={command} output={output} />
      ) : (
        <ToolOutput label={command} output={state === 'ok' ? output : translateEngineText(output)} />
      )}
    </Collapsible>
  )
})

/** It stays at its end while the output grows, unless somebody scrolls up to read. */
function LastLines({ label, output }: { label: string; output: string }) {
  // In a reversed column the scroll position counts from the bottom, which keeps the newest lines
  // in view as the text grows. The single div around the text matters: several children would
  // stand in reverse order. Line breaks at the end are trimmed, and output that is still blank
  // shows a waiting text instead.
  const { t } = useTranslation()
  return (
    <ScrollArea {...readAtEnd} aria-label={label} className={cn(outputLook, 'flex flex-col-reverse')}>
      <div>{output.trimEnd() || <span className="text-subtle">{t('tool.stillRunning')}</span>}</div>
    </ScrollArea>
  )
}

function ToolOutput({ label, output }: { label: string; output: string }) {
  const { t } = useTranslation()
  // The operations were written into the output as JSON and are read back here. Exactly one of
  // three things is shown: a note for blank output, the plain text where it holds no operations,
  // or the operations. Blank text is not JSON, so it never yields operations as well.
  const operations = readToolOperations(output)
  const isEmpty = output.trim() === ''
  return (
    <ScrollArea aria-label={label} className={outputLook}>
      {isEmpty && <span className="text-subtle">{t('tool.noOutput')}</span>}
      {!isEmpty && !operations && output}
      {operations?.map((operation, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the operations of a finished call stay where they are
        <Operation key={index} operation={operation} isNamed={operations.length > 1} />
      ))}
    </ScrollArea>
  )
}

/**
 * Shared by the running and the finished output, so the box keeps its look when a call ends. Line
 * breaks are kept, and long words may break anywhere.
 */
export const outputLook = 'max-h-80 px-3 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap text-muted'

function Operation({ operation, isNamed }: { operation: ToolOperation; isNamed: boolean }) {
  const { t } = useTranslation()
  const { query, result, error } = operation
  // JSON.stringify gives undefined for a missing result, so an operation without result and error
  // falls through to the note that there is no output. A result of null is shown as the word null.
  const text = typeof result === 'string' ? result.trimEnd() : JSON.stringify(result, null, 2)
  return (
    <div className="not-first:mt-3">
      {isNamed && <div className="text-fg">{query}</div>}
      {text}
      {error && <div className="text-error">{translateEngineText(error)}</div>}
      {!text && !error && <span className="text-subtle">{t('tool.noOutput')}</span>}
    </div>
  )
}

export const ToolEditRow = memo(function ToolEditRow({
  event,
  onOpenFile,
}: {
  event: EditEvent
  /**
   * Without it the row has no button to open the file.
   */
  onOpenFile?: (path: string) => void
}) {
  const { t } = useTranslation()
  const { toolCallId, file, additions, deletions, diff, state, error } = event
  // A lost edit has its path struck through, a pill in place of the counts, a faded diff and no
  // button to open the file. Queued and running edits are not lost, so their counts already show
  // before the call has ended.
  const isLost = notApplied.has(state)
  return (
    <Collapsible
      id={toolCallId}
      header={
        <>
          <Icon icon={Pencil} size="sm" className="text-subtle" />
          <span title={file} className={cn('min-w-0 truncate font-mono text-code', isLost && 'line-through')}>
            {file}
          </span>
          {isLost ? (
            <Pill tone={state === 'error' ? 'error' : 'neutral'}>{t('tool.editNotApplied')}</Pill>
          ) : (
            <ChangeCounts additions={additions} deletions={deletions} />
          )}
          <ToolStateMark state={state} />
        </>
      }
    >
      <ScrollArea aria-label={file} className={cn('max-h-96', isLost && 'opacity-60')}>
        <DiffBlock diff={diff} />
      </ScrollArea>
      {error && (
        <p className="border-t border-border px-3 py-2 wrap-anywhere text-error">{translateEngineText(error)}</p>
      )}
      {onOpenFile && !isLost && (
        <div className="border-t border-border p-2">
          <Button size="sm" variant="secondary" onClick={() => onOpenFile(file)}>
            {t('chat.openInViewer')}
          </Button>
        </div>
      )}
    </Collapsible>
  )
})

/**
 * The states in which the row presents its diff as not applied. The set stands below its use
 * because it is read only when a row is drawn, after the module has loaded.
 */
const notApplied: ReadonlySet<ToolState> = new Set(['error', 'rejected', 'cancelled', 'orphaned'])

export const ToolSearchRow = memo(function ToolSearchRow({ event }: { event: SearchEvent }) {
  const { t } = useTranslation()
  const { toolCallId, query, results, state } = event
  // Lasts as long as the row is mounted. A url that is opened twice is listed twice, which makes
  // no difference to the lookup below.
  const [opened, setOpened] = useState<readonly string[]>([])
  const open = async (url: string) => {
    // A link is marked only after openWebLink has reported success. The update builds on the
    // latest list, since another link may have been opened during the wait.
    if (await openWebLink(url)) setOpened((urls) => [...urls, url])
  }
  return (
    <Collapsible
      id={toolCallId}
      header={
        <RowHeader icon={Search} state={state}>
          {query}
        </RowHeader>
      }
    >
      {results.length === 0 && <p className="px-3 py-2 text-subtle">{t('common.nothingFound')}</p>}
      <ul className="divide-y divide-border">
        {results.map(({ title, url, source, publishedAt, snippet }) => (
          <li key={url} className="px-3 py-2">
            <button
              type="button"
              className="focus-ring text-left text-accent hover:underline"
              onClick={() => void open(url)}
            >
              {title}
            </button>
            {opened.includes(url) && <span className="text-subtle"> · {t('tool.sourceOpened')}</span>}
            <p className="truncate text-secondary text-subtle">
              {source ?? url}
              {publishedAt && ` · ${publishedAt}`}
            </p>
            {snippet && <p className="mt-1 text-muted">{snippet}</p>}
          </li>
        ))}
      </ul>
    </Collapsible>
  )
})

export const ToolCatalogRow = memo(function ToolCatalogRow({ event }: { event: CatalogEvent }) {
  const { t } = useTranslation()
  const { toolCallId, operation, query, results, state, error } = event
  // An empty list has a text of its own while the call waits or runs, and another once it is 'ok'.
  // After any other ending no such text appears, and a failure shows its error instead.
  const isEmpty = results.length === 0
  const isRunning = state === 'running' || state === 'queued'
  // For a load the query is the name of a tool and is made readable; a search shows the words as
  // they were given.
  const sought = operation === 'load' ? readableToolName(query) : query
  // A blank query is named as all tools, so the header never has a gap where the query belongs.
  const named = { query: sought.trim() || t('tool.allTools') }
  return (
    <Collapsible
      id={toolCallId}
      header={
        <RowHeader icon={ListChecks} state={state}>
          {operation === 'load' ? t('tool.catalogLoad', named) : t('tool.catalogSearch', named)}
        </RowHeader>
      }
    >
      {error && <p className="px-3 py-2 text-error">{translateEngineText(error)}</p>}
      {isEmpty && isRunning && (
        <p className="px-3 py-2 text-subtle">
          {operation === 'load' ? t('tool.catalogLoading') : t('tool.catalogSearching')}
        </p>
      )}
      {isEmpty && state === 'ok' && <p className="px-3 py-2 text-subtle">{t('common.nothingFound')}</p>}
      <ul className="divide-y divide-border">
        {results.map(({ name, source, loaded, description }) => (
          <li key={name} className="px-3 py-2">
            {readableToolName(name)}
            <p className="text-secondary text-subtle">
              {(source === 'mcp' || source === 'plugin') && `${source} · `}
              {loaded ? t('tool.loaded') : t('tool.deferred')}
            </p>
            {description && <p className="mt-1 text-muted">{description}</p>}
          </li>
        ))}
      </ul>
    </Collapsible>
  )
})
