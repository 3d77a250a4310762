/*
 * Renders a pending tool call as a question with its reason, warnings, details and paths, and
 * sends back the decision. Title, reason and details are each picked by a chain of checks in which
 * the first match wins, so the order of the branches carries meaning. Text that comes from the
 * call mostly passes through `showHiddenCharacters` before it is drawn. The choice between file
 * and folder lives in the card, because both the texts of the answers and the grant that is sent
 * depend on it.
 */
import type {
  ApprovalAnswer,
  ApprovalDecision,
  ApprovalExplanation,
  ApprovalRequest,
  ClosedPath,
  PathGrant,
} from '@loomdesk/ipc/areas/approval'
import { isRecord } from '@loomdesk/engine-shared/browser'
import { TriangleAlert } from 'lucide-react'
import { useId, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Icon, InlineError, ScrollArea, SegmentedControl } from '../ui/index.ts'
import { AskingAgent } from '../agents/AskingAgent.tsx'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { Markdown } from '../ui/Markdown.tsx'
import { PageCall } from '../browser/PageCall.tsx'
import { SecretCall } from '../vault/SecretCall.tsx'
import { getToolPresenter, readableToolName } from '../../contributions/toolPresenter.ts'
import { useAnswer } from '../ui/useAnswer.ts'
import { listPages } from '../ui/webPages.ts'
import { ApprovalAnswers } from './ApprovalAnswers.tsx'
import type { ApprovalEvent, DiffLine } from './chatEvent.ts'
import { DiffBlock } from './DiffBlock.tsx'
import { editorEdit } from './toolCalls.ts'
import { readFromTop } from './useStickToBottom.ts'

interface ApprovalCardProps {
  request: ApprovalEvent
  /** The name of the project, for which "always" counts. */
  project?: string | undefined
  /** Rejects when the answer did not arrive. */
  onResolve(answer: Omit<ApprovalAnswer, 'sessionId'>): Promise<void>
}

/** Asks whether a tool call may run. It shows the whole of what would happen, and nothing is chosen beforehand. */
export function ApprovalCard({ request, project, onResolve }: ApprovalCardProps) {
  const { t } = useTranslation()
  const titleId = useId()
  const { approvalId, explanation, othersWaiting } = request
  const { path, access, directory = path, covers } = explanation
  // Starts with the narrower grant, so opening the whole folder takes a deliberate choice.
  const [isFileOnly, setFileOnly] = useState(true)
  const { isSent, error, answer } = useAnswer()

  // Just the two lasting decisions carry a grant; a plain "allow" or "deny" goes out without one,
  // whatever the file or folder switch says. The spreads leave absent fields out altogether
  // instead of sending them as undefined.
  const decide = (decision: ApprovalDecision, selection?: string) => {
    const isLasting = decision === 'allow_session' || decision === 'allow_always'
    const grant = isLasting ? buildGrant(explanation, isFileOnly) : undefined
    return answer(() => onResolve({ approvalId, decision, ...(grant && { grant }), ...(selection && { selection }) }))
  }

  return (
    <section
      aria-labelledby={titleId}
      className="@container rounded-block border border-warning/50 bg-surface"
      {...readFromTop}
    >
      <div className="px-4 pt-3 pb-4">
        <div className="flex flex-wrap items-baseline justify-between gap-x-4">
          <h2 id={titleId} className="font-semibold wrap-anywhere">
            {useTitle(request)}
          </h2>
          {othersWaiting > 0 && (
            <span className="shrink-0 text-secondary text-subtle">
              {t('approval.others', { count: othersWaiting })}
            </span>
          )}
        </div>
        <AskingAgent agentSessionId={request.agentSessionId} />
        <p className="mt-0.5 text-pretty text-muted">{useReason(explanation)}</p>
        {explanation.hazards?.map((hazard) => (
          <p key={hazard} className="mt-1 flex items-start gap-2 text-pretty text-warning">
            <Icon icon={TriangleAlert} className="mt-0.5" />
            {t(`approval.hazards.${hazard}`)}
          </p>
        ))}
        <CallDetails request={request} />
        {path !== undefined && access && (
          <div className="mt-3">
            <PathList first={{ path, access }} closedPaths={explanation.closedPaths} />
            {directory !== path && covers === 'path' && (
              <div className="mt-3 flex flex-wrap items-center gap-x-3 gap-y-1 text-muted">
                {t('approval.grantScope')}
                <SegmentedControl
                  label={t('approval.grantScope')}
                  options={[
                    { value: 'file', label: t('approval.fileOnly') },
                    { value: 'folder', label: t('approval.wholeFolder') },
                  ]}
                  value={isFileOnly ? 'file' : 'folder'}
                  onValueChange={(value) => setFileOnly(value === 'file')}
                  disabled={isSent}
                />
              </div>
            )}
          </div>
        )}
      </div>
      {error && (
        <InlineError className="border-t border-border px-4 py-2">{t('approval.answerFailed', { error })}</InlineError>
      )}
      <ApprovalAnswers
        request={request}
        project={project}
        isFileOnly={isFileOnly}
        disabled={isSent}
        onAnswer={(decision, choice) => void decide(decision, choice)}
      />
    </section>
  )
}

/** What a lasting answer opens besides: one file, or the folder that holds it. */
function buildGrant({ path, access, directory }: ApprovalExplanation, fileOnly: boolean): PathGrant | undefined {
  // A lasting answer about something other than a path, such as a command, has no path to open.
  if (path === undefined || !access) return undefined
  // For the path "/p/a.txt" in the directory "/p", file only grants "/p/a.txt", and otherwise "/p"
  // is granted with `fileOnly` false.
  return { path: fileOnly ? path : (directory ?? path), kind: access, fileOnly }
}

/**
 * Goes from the least familiar tool to the most specific wording. Calls with an owner return
 * before the presenter is looked up, so a foreign tool cannot borrow the question of a tool whose
 * name it shares.
 */
function useTitle({ toolName, owner, command, input, explanation }: ApprovalRequest): string {
  const { t } = useTranslation()
  // A foreign tool may carry the name of a well-known one.
  const tool = readableToolName(toolName)
  if (owner === 'unknown') return t('approval.titles.tool', { tool })
  // Drops a leading word with its colon, so that "kind:files" is shown as "files".
  if (owner) return t('approval.titles.toolOf', { tool, owner: owner.replace(/^\w+:/, '') })
  if (explanation.plan !== undefined) return t('approval.titles.plan')
  const { target } = getToolPresenter(toolName)
  const question = findQuestion(toolName, input)
  // The name and the target come from the call's input, so hidden characters in them are made
  // visible before they become part of the question.
  const name = isRecord(input) && typeof input.name === 'string' ? showHiddenCharacters(input.name) : ''
  const subject = showHiddenCharacters(target?.(input) ?? '')
  const ownQuestion = question && t(question, { target: subject, name })
  // A tool's own question says more than that it runs a command, such as for a job that may go on for days.
  if (explanation.commands) return ownQuestion ?? t('approval.titles.commands')
  if (command !== undefined) return ownQuestion ?? t('approval.titles.command')
  const { reason, access } = explanation
  // Comes after the commands, so a command that reaches outside the scope is still titled as a
  // command.
  if (reason === 'outside_scope' && access) return t(`approval.titles.${access}`)
  if ((toolName === 'editor' || toolName === 'apply_patch') && isRecord(input)) return t('approval.titles.edit')
  return ownQuestion ?? t('approval.titles.tool', { tool })
}

/**
 * A presenter gives its question as a translation key or as a function that picks one from the
 * input. Undefined means that the tool has none, which `CallArguments` also relies on to decide
 * whether an argument needs its name.
 */
function findQuestion(toolName: string, input: unknown) {
  const { question } = getToolPresenter(toolName)
  return typeof question === 'function' ? question(toolName, input) : question
}

/**
 * Gives one reason, the first that applies. What a hook said comes before the classifier, and both
 * come before the reasons drawn from the path or the category.
 */
function useReason(explanation: ApprovalExplanation): string {
  const { t } = useTranslation()
  const { reason, category, riskCategory, path, closedPaths, plan, review, classifier, covers } = explanation
  if (review === '') return t('approval.reasons.review')
  if (review !== undefined) return t('approval.reasons.reviewBecause', { reason: showHiddenCharacters(review) })
  if (classifier) return t(`approval.classifier.${classifier.status}`)
  if (plan !== undefined) return t('approval.reasons.plan')
  if (reason === 'outside_scope') return t('approval.reasons.outside')
  // Looks for the request's own path. A guarded entry among the other closed paths does not change
  // this sentence; those are listed by `PathList`.
  const isGuarded = closedPaths?.some((closed) => closed.path === path && closed.reason === 'guarded')
  if (path !== undefined) return isGuarded ? t('approval.reasons.guarded') : t('approval.reasons.rule')
  // Input for a running command needs a yes in nearly every mode.
  if (covers === 'input') return t('approval.reasons.command')
  if (riskCategory === 'read') return t('approval.reasons.read')
  if (reason === 'unknown_tool' && category !== 'extension') return t('approval.reasons.unknown')
  // A call of the category "other" that nothing lasting could cover gets its own sentence. With
  // `covers` set, it goes on to the text of its category like the rest.
  if (category === 'other' && covers === undefined) return t('approval.reasons.always')
  // The key is built from the category, so a new category needs a translation under
  // `approval.reasons`.
  return t(`approval.reasons.${category}`)
}

/** Names every path, since one answer opens them all. */
function PathList({
  first,
  closedPaths = [],
}: {
  first: Pick<ClosedPath, 'path' | 'access'>
  closedPaths?: ClosedPath[]
}) {
  const { t } = useTranslation()
  // Keyed by access and path, so a closed path that repeats the first one is listed once and keeps
  // the first place. The same path to read and to write stays as two lines, since these are two
  // permissions.
  const lines = new Map([first, ...closedPaths].map((line) => [`${line.access} ${line.path}`, line]))
  // Several paths may be closed for the same reason. The notes are gathered here and made unique
  // when drawn, so three paths under one rule give one note. A path outside gets none if there are
  // no open folders to name, as the empty list is flattened away.
  const notes = closedPaths.flatMap((closed) => {
    if (closed.reason === 'rule') return t('approval.closed.rule', { pattern: closed.pattern })
    if (closed.reason === 'unreadable') return t('approval.closed.unreadable')
    const folders = closed.reason === 'outside' ? closed.openFolders.join(', ') : ''
    return folders ? t('approval.closed.outside', { folders }) : []
  })
  return (
    <>
      <ul className="font-mono text-code wrap-anywhere">
        {[...lines].map(([key, { path, access }]) => (
          <li key={key}>
            {showHiddenCharacters(path)}{' '}
            <span className="font-sans text-interface text-muted">
              {access === 'read' ? t('approval.toRead') : t('approval.toWrite')}
            </span>
          </li>
        ))}
      </ul>
      {[...new Set(notes)].map((note) => (
        <p key={note} className="mt-1 wrap-anywhere text-muted">
          {showHiddenCharacters(note)}
        </p>
      ))}
    </>
  )
}

/**
 * Picks the most readable view for the call and falls back to its bare arguments. A tool with an
 * owner gets the bare arguments at once, since the special views below go by tool name and a
 * foreign tool may use the same one.
 */
function CallDetails({ request }: { request: ApprovalRequest }) {
  const { t } = useTranslation()
  const { toolName, owner, command, input, page, explanation } = request
  const { plan, diff, commands } = explanation
  if (owner) return <CallArguments request={request} />
  if (plan !== undefined) {
    return (
      <div className="mt-3">
        <Markdown>{plan}</Markdown>
        {diff && (
          <ScrollArea
            aria-label={toolName}
            className="mt-3 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken"
          >
            <DiffBlock diff={readDiff(diff)} />
          </ScrollArea>
        )}
      </div>
    )
  }
  // Matches "secrets_get" and "browser_login", but not "secrets_list", as names that go on with
  // "list" are excluded. The record check belongs to the condition because `SecretCall` receives
  // the input as named fields.
  const isAboutSecrets =
    /^(?:(?:secrets|loom_vault)_(?!list)|browser_(?:login|type_secret)$)/.test(toolName) && isRecord(input)
  // The parsed `commands` are preferred, as they mark which ones are allowed already. Without
  // them, the whole command stands as a single entry that is not marked. A command that involves
  // secrets shows both views.
  if (command !== undefined) {
    return (
      <>
        {/* The list scrolls in itself: its beginning and the answers are in sight together, however long it is. */}
        <ScrollArea
          aria-label={toolName}
          className="mt-3 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken"
        >
          <ul className="divide-y divide-border">
            {(commands ?? [{ command, allowed: false }]).map((entry, index) => (
              // oxlint-disable-next-line react/no-array-index-key -- a call may run one command twice
              <li key={index} className="px-3 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap">
                {showHiddenCharacters(entry.command)}
                {entry.allowed && (
                  <span className="ml-2 font-sans text-secondary text-subtle">{t('approval.commandAllowed')}</span>
                )}
              </li>
            ))}
          </ul>
        </ScrollArea>
        {isAboutSecrets && <SecretCall input={input} />}
      </>
    )
  }
  // What a hook has people decide about is the call as the model wrote it.
  if (isAboutSecrets && explanation.review === undefined) return <SecretCall input={input} />
  // An empty list from the presenter still counts as told: `CallLines` then draws nothing, and the
  // raw arguments stay hidden. A presenter without `details` gives undefined and lets the next
  // views have their turn.
  const told = isRecord(input) && explanation.review === undefined && getToolPresenter(toolName).details?.(input)
  if (told) return <CallLines toolName={toolName} lines={told} />
  // If `editorEdit` yields nothing, the call goes on to the views below and ends as plain
  // arguments, so it is still shown.
  const edit = toolName === 'editor' && isRecord(input) ? editorEdit(input) : undefined
  if (edit) {
    return (
      <div className="mt-3 rounded-block border border-border bg-sunken">
        <p className="border-b border-border px-3 py-2 font-mono text-code wrap-anywhere">
          {showHiddenCharacters(edit.file)}
        </p>
        <ScrollArea aria-label={edit.file} className="max-h-[min(24rem,40dvh)]">
          <DiffBlock diff={edit.diff} />
        </ScrollArea>
      </div>
    )
  }
  if (toolName === 'apply_patch' && isRecord(input) && typeof input.input === 'string') {
    return (
      <ScrollArea
        aria-label={toolName}
        className="mt-3 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken"
      >
        <DiffBlock diff={readDiff(input.input)} />
      </ScrollArea>
    )
  }
  if (page) {
    // Leaves out the fields that `page.elements` has an entry for, and the tab's id. What remains
    // is shown as arguments below the page, and nothing is drawn there when no field remains.
    const others = Object.entries(input as object).filter(([field]) => !(field in page.elements) && field !== 'tabId')
    return (
      <>
        <PageCall page={page} />
        <CallArguments request={{ ...request, input: Object.fromEntries(others) }} />
      </>
    )
  }
  // When no pages are found in the input, the input itself is shown, so a call in an unexpected
  // form does not look empty.
  const pages = toolName === 'fetch_web_content' ? listPages(input) : []
  return <CallArguments request={pages.length > 0 ? { ...request, input: { pages } } : request} />
}

function CallLines({ toolName, lines }: { toolName: string; lines: readonly string[] }) {
  if (lines.length === 0) return null
  return (
    <ScrollArea
      aria-label={toolName}
      className="mt-3 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken px-3 py-2"
    >
      {lines.map((line) => (
        <p key={line} className="wrap-anywhere whitespace-pre-wrap">
          {showHiddenCharacters(line)}
        </p>
      ))}
    </ScrollArea>
  )
}

/**
 * Shows each argument of the input, unless there is none or the path list above is enough.
 */
function CallArguments({ request: { toolName, owner, input, explanation } }: { request: ApprovalRequest }) {
  const fields = listArguments(input)
  // Below the question "Read files?", the only argument needs no name.
  const isNamedByTitle = !owner && fields.length === 1 && findQuestion(toolName, input) !== undefined
  // Counts values with lists opened by one level: `{ paths: ["a"] }` has one and is left out for a
  // read, while `{ path: "a", start_line: 3 }` has two and is shown, because the path alone would
  // not tell the lines.
  const isToldByPath = explanation.access === 'read' && fields.flatMap(([, value]) => value).length === 1
  if (isToldByPath || fields.length === 0) return null
  return (
    <ScrollArea
      aria-label={toolName}
      className="mt-3 max-h-[min(24rem,40dvh)] rounded-block border border-border bg-sunken px-3 py-2 font-mono text-code wrap-anywhere whitespace-pre-wrap"
    >
      {fields.map(([name, value]) => (
        <div key={name}>
          {name && !isNamedByTitle && <span className="text-subtle">{name}: </span>}
          {showHiddenCharacters(formatArgument(value))}
        </div>
      ))}
    </ScrollArea>
  )
}

/** Some models send a bare list in place of named arguments, and some tools take it. */
function listArguments(input: unknown): [name: string, value: unknown][] {
  // The empty name marks an input without named fields, and `CallArguments` then draws no label.
  return isRecord(input) ? Object.entries(input) : [['', input]]
}

/** The whole of it. A list stands line by line, and a file as its path, with the lines that are wanted: "src/cart.js:10–20". */
function formatArgument(value: unknown): string {
  // Strings stay without quotation marks and with their line breaks. Lists are formatted entry by
  // entry, also when nested. Other values become JSON, with an empty text for undefined, for which
  // `JSON.stringify` returns no string.
  if (typeof value === 'string') return value
  if (Array.isArray(value)) return value.map(formatArgument).join('\n')
  return (isRecord(value) && formatFile(value)) || (JSON.stringify(value) ?? '')
}

/**
 * Shortens an object just when nothing is lost by it: another field, or a line that is not a
 * number, gives undefined, and the caller prints JSON instead. `{ path: "a", start_line: 3 }`
 * becomes "a:3–", and `{ path: "a", end_line: 5 }` becomes "a:1–5".
 */
function formatFile({ path, start_line: start = 1, end_line: end = Infinity, ...others }: Record<string, unknown>) {
  const isFile = typeof path === 'string' && Object.keys(others).length === 0
  if (!isFile || typeof start !== 'number' || typeof end !== 'number') return undefined
  if (start === 1 && end === Infinity) return path
  return `${path}:${start}–${end === Infinity ? '' : end}`
}

/**
 * Goes by the first character alone and gives no line numbers. "+x" becomes an added "x", while
 * any line without a sign stays whole as context, including a leading blank.
 */
function readDiff(diff: string): DiffLine[] {
  const types = { '+': 'add', '-': 'del' } as const
  return diff.split('\n').map((line) => {
    const type = line.startsWith('+') || line.startsWith('-') ? types[line[0] as '+' | '-'] : 'context'
    return { type, text: type === 'context' ? line : line.slice(1) }
  })
}
