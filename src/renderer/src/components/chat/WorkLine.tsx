/*
 * Turns the tool calls of one block of work into a single line that can be opened. While the block
 * is active, the line takes the agent's narration, else the step in progress, else a summary of
 * the calls so far. Afterwards, summarizeWork decides: with changed files, each gets its own
 * button that opens its diffs; without any, describeWork puts the calls into words. The open state
 * of the block belongs to the parent, that of each file to FileChange.
 */
import type { TFunction } from 'i18next'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, ScrollArea } from '../ui/index.ts'
import { ChangeCounts, listCounts } from '../ui/ChangeCounts.tsx'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { DisclosureButton, useDisclosure } from '../ui/Collapsible.tsx'
import { presenterOfKind } from '../../contributions/toolPresenter.ts'
import { activityNarration } from './activity.ts'
import type { ActivityEvent, ToolEvent } from './chatEvent.ts'
import { DiffBlock } from './DiffBlock.tsx'
import { nameCall } from './toolCalls.ts'
import { categoryOf, type ChangedFile, hasHappened, summarizeWork, type WorkEnding } from './workResult.ts'

interface WorkLineProps {
  event: ActivityEvent
  calls: readonly ToolEvent[]
  isOpen: boolean
  onToggle(): void
  onOpenFile?: (path: string) => void
}

/**
 * One quiet line for a block of work: what the agent says of it while it is at it, and what came of it afterwards. A file's
 * name opens what changed in it.
 */
export function WorkLine({ event, calls, isOpen, onToggle, onOpenFile }: WorkLineProps) {
  const { t } = useTranslation()
  // Counts all calls, also those that had no effect, unlike the summary in describeWork.
  const steps = t('work.steps', { count: calls.length })
  const { files, commands, ending } = summarizeWork(calls)
  if (event.active || files.length === 0) {
    return (
      <DisclosureButton isOpen={isOpen} onClick={onToggle}>
        <span className="truncate">
          {(event.active && (activityNarration(event) || describeStep(calls, t))) || describeWork(calls, t)}
        </span>
        <Facts steps={steps} ending={event.active ? undefined : ending} />
      </DisclosureButton>
    )
  }
  // False when no command ran; the filter below removes it, as it does a missing ending.
  const rest = commands > 0 && t('work.commands', { count: commands })
  const label = [...files.map(nameChange), rest, ending && t(`work.${ending}`), steps].filter(Boolean).join(' · ')
  // Buttons cannot be nested, so the one for the whole line lies beneath the content. The content
  // lets clicks fall through to it, and only the file buttons and opened diffs take pointer events
  // back. The hidden label gives the lower button its name; the visible rest is aria-hidden so
  // that it is not read twice.
  return (
    <div className="relative">
      <DisclosureButton isOpen={isOpen} onClick={onToggle} className="absolute top-0">
        <span className="sr-only">{label}</span>
      </DisclosureButton>
      <div className="pointer-events-none flex flex-wrap items-center gap-x-4 pl-5.5 text-interface text-muted">
        {files.map((file) => (
          <FileChange key={file.path} file={file} onOpenFile={onOpenFile} />
        ))}
        <span aria-hidden className="contents">
          {rest}
          <Facts steps={steps} ending={ending} />
        </span>
      </div>
    </div>
  )
}

/**
 * The ending is left out while work goes on, since the caller passes undefined then. Only a failed
 * one is coloured.
 */
function Facts({ steps, ending }: { steps: string; ending: WorkEnding | undefined }) {
  const { t } = useTranslation()
  return (
    <span className="ml-auto shrink-0 pl-2 text-secondary text-subtle tabular-nums">
      {ending && <span className={cn(ending === 'failed' && 'text-error')}>{t(`work.${ending}`)} · </span>}
      {steps}
    </span>
  )
}

/** The name of a changed file. What it opens stands below the whole line. */
function FileChange({ file, onOpenFile }: { file: ChangedFile; onOpenFile?: (path: string) => void }) {
  const { t } = useTranslation()
  const { path, additions, deletions, edits } = file
  const [isOpen, toggle] = useDisclosure(`changes-${edits[0]?.toolCallId}`)
  // Button and diffs are siblings without a wrapper, because both must be items of WorkLine's
  // wrapping row: order-last and basis-full then move the diffs to a row of their own, below all
  // names.
  return (
    <>
      <button
        type="button"
        aria-expanded={isOpen}
        title={path}
        onClick={toggle}
        className="focus-ring touch-target pointer-events-auto flex h-control min-w-0 items-center gap-1.5 rounded-control hover:text-fg"
      >
        {/* Cut at its beginning: the name at its end tells files apart. */}
        <span dir="rtl" className="truncate font-mono text-code">
          <bdi>{showHiddenCharacters(path)}</bdi>
        </span>
        <ChangeCounts additions={additions} deletions={deletions} />
      </button>
      {isOpen && (
        <div className="pointer-events-auto relative order-last mt-1 mb-2 basis-full rounded-block border border-border bg-sunken text-fg">
          <ScrollArea aria-label={path} className="max-h-96 divide-y divide-border">
            {edits.map(({ toolCallId, diff }) => (
              <DiffBlock key={toolCallId} diff={diff} />
            ))}
          </ScrollArea>
          {onOpenFile && (
            <div className="border-t border-border p-2">
              <Button size="sm" variant="secondary" onClick={() => onOpenFile(path)}>
                {t('chat.openInViewer')}
              </Button>
            </div>
          )}
        </div>
      )}
    </>
  )
}

function nameChange(file: ChangedFile): string {
  return [file.path, ...listCounts(file)].join(' ')
}

/** What the agent does right now: "Running a command". Nothing while it thinks. */
function describeStep(calls: readonly ToolEvent[], t: TFunction): string | undefined {
  // The latest open call speaks for the block when several are open, and a queued one counts as
  // well.
  const call = calls.findLast(({ state }) => state === 'running' || state === 'queued')
  if (!call) return undefined
  const { action } = presenterOfKind(categoryOf(call))
  const toolName = call.kind === 'tool-bash' ? call.toolName : undefined
  // Some presenters derive their wording from the tool's name, which is passed only for tool-bash
  // calls; for other kinds they get an empty name.
  const { key, values } = typeof action === 'function' ? action(toolName ?? '') : { key: action }
  return t(key, values)
}

/** For work that changed no file: "Read files, ran 2 commands". */
function describeWork(calls: readonly ToolEvent[], t: TFunction): string {
  // A Map keeps the order of insertion, so the sentence names categories in the order in which
  // they first occurred.
  const counts = new Map<string, number>()
  // A set, so that a file edited several times counts once.
  const files = new Set<string>()
  const done = calls.filter(hasHappened)
  // No call had an effect: the line names what was intended, and its end says why nothing came of it.
  if (done.length === 0) return calls.map((call) => nameIntent(call, t)).join(', ')
  for (const call of done) {
    const category = categoryOf(call)
    counts.set(category, (counts.get(category) ?? 0) + 1)
    for (const file of listEditedFiles(call)) files.add(file)
  }
  // Edits are counted by file, other categories by call: three edits in src/a.ts and src/b.ts give
  // a count of 2 and the name a.ts. If no edited file is known, the number of calls has to do.
  // Edits can turn up here because an active block is described this way too.
  const parts = [...counts].map(([category, count]) => {
    if (category !== 'edit' || files.size === 0) return t(presenterOfKind(category).done, { count })
    return t('work.edit', { count: files.size, file: [...files][0]?.split('/').at(-1) })
  })
  const text = parts.join(', ')
  // Only the first letter of the whole sentence is raised; the parts after it stay as translated.
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/**
 * A tool-bash call may have patched several files or none, and a missing list counts as empty.
 */
function listEditedFiles(call: ToolEvent): readonly string[] {
  if (call.kind === 'tool-edit') return [call.file]
  return (call.kind === 'tool-bash' && call.patchedFiles) || []
}

/**
 * The last branch relies on the kinds before it being ruled out: what remains carries a query.
 */
function nameIntent(call: ToolEvent, t: TFunction): string {
  if (call.kind === 'tool-bash') return nameCall(t, call)
  if (call.kind === 'tool-edit') return call.file
  return call.kind === 'subagent' ? call.title : call.query
}
