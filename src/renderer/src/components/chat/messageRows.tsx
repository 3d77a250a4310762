/*
 * Draws the parts of a conversation as React rows: the person's message, the agent's answer and
 * reasoning, a turn that was cut, a retry that is waited for, and a file that the answer names.
 * The rows take their facts as props and keep little themselves: whether a disclosure is open, the
 * time of mounting, and whether text was streaming at the last render. When a turn ended and what
 * it took goes through TurnStampRow, which an answer hangs beneath itself by way of StampedRow,
 * while the other rows that carry a stamp set it in the flow.
 */
import { EMPTY_CONTENT_TEXT, splitAttachmentNames } from '@loomdesk/engine-shared/browser'
import { FileText, Paperclip } from 'lucide-react'
import { Fragment, memo, useState } from 'react'
import { formatEnd, formatTime } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import type { ProviderRetry } from '../sessions/index.ts'
import { cn, Icon } from '../ui/index.ts'
import { DisclosureButton, useDisclosure } from '../ui/Collapsible.tsx'
import { describeOpening } from '../sessions/describeOpening.ts'
import { showHiddenCharacters } from '../ui/hiddenCharacters.ts'
import { CopyTextButton, Markdown } from '../ui/Markdown.tsx'
import type { AssistantEvent, ReasoningEvent, TurnCutEvent, TurnStampFacts, UserEvent } from './chatEvent.ts'

/**
 * The memo compares the event by identity, so a change has to arrive as a new object: an event
 * that is mutated in place would leave the old row on screen.
 */
export const UserRow = memo(function UserRow({ event }: { event: UserEvent }) {
  const { t } = useTranslation()
  const { label, labelValues, prompt, attachments = [], turnStamp } = event
  // The text and the attachment names share one string in the event. Either part may be empty
  // after the split, and then nothing is drawn for it.
  const { text, names } = splitAttachmentNames(event.text)
  // A label without a prompt is a plain centred line, and with a prompt it becomes a heading that
  // opens. The test is for undefined, so an empty prompt still gives the heading.
  return (
    <div className="flex flex-col items-end gap-2">
      {label && prompt === undefined && (
        <p className="self-center text-secondary text-muted">{describeOpening(label, labelValues)}</p>
      )}
      {label && prompt !== undefined && (
        <OpeningHeading id={event.id} title={describeOpening(label, labelValues)} prompt={prompt} />
      )}
      {attachments.length > 0 && (
        <div className="flex flex-wrap justify-end gap-2">
          {attachments.map((source, index) => (
            <img
              key={source}
              src={source}
              alt={t('chat.imageOfMessage', { number: index + 1 })}
              className="max-h-48 max-w-full rounded-block border border-border object-contain"
            />
          ))}
        </div>
      )}
      {text && (
        <div className="max-w-[85%] rounded-block select-text bg-fg/7 px-3 py-2 text-conversation wrap-anywhere whitespace-pre-wrap">
          {text}
        </div>
      )}
      {names && (
        <p className="flex max-w-[85%] items-center gap-1.5 text-muted">
          <Icon icon={Paperclip} size="sm" label={t('chat.attachments')} className="text-subtle" />
          <span className="min-w-0 wrap-anywhere">{showHiddenCharacters(names)}</span>
        </p>
      )}
      {/* The turn left no answer that could carry it. */}
      {turnStamp && <TurnStampRow {...turnStamp} />}
    </div>
  )
})

/** Names one of several things that the application has the agent do, and tells on demand what it has asked for. */
function OpeningHeading({ id, title, prompt }: { id: string; title: string; prompt: string }) {
  // Keyed by the event's id, as in ReasoningRow, so that each row opens by itself.
  const [isOpen, toggle] = useDisclosure(id)
  return (
    <div className="w-full border-t border-border pt-3">
      <h3>
        <DisclosureButton isOpen={isOpen} onClick={toggle} className="font-semibold text-fg">
          <span className="min-w-0 text-pretty wrap-anywhere">{title}</span>
        </DisclosureButton>
      </h3>
      {isOpen && (
        <div className="mt-1 ml-1.5 border-l border-border pl-4 wrap-anywhere whitespace-pre-wrap text-muted">
          {prompt}
        </div>
      )}
    </div>
  )
}

/**
 * The memo also compares onOpenFile, so the caller has to pass the same function each time, or
 * every answer is drawn again with each change of the conversation.
 */
export const AssistantRow = memo(function AssistantRow({
  event,
  onOpenFile,
}: {
  event: AssistantEvent
  onOpenFile?: (path: string) => void
}) {
  const { t } = useTranslation()
  const { markdown, streaming = false, cutOff = false, turnStamp } = event
  // The placeholder for an answer without content has to match as a whole; an answer that merely
  // quotes it is shown as written. The stamp stays, but there is nothing to copy.
  if (markdown === EMPTY_CONTENT_TEXT) {
    return (
      <StampedRow stamp={turnStamp}>
        <p className="text-muted">{t('chat.emptyAnswer')}</p>
      </StampedRow>
    )
  }
  // Without onOpenFile the handler for document links is undefined as well. The copy button waits
  // for the end of the stream, and it copies the raw markdown rather than the text as rendered.
  return (
    // Where nothing can hover, what stands below is always there and needs room of its own.
    <StampedRow stamp={turnStamp} className="text-conversation pointer-coarse:mb-5">
      <Markdown
        className={cn('markdown-spacious', streaming && 'markdown-growing')}
        stripDetailTags
        streaming={streaming}
        onOpenFile={onOpenFile}
        onOpenDocumentLink={onOpenFile && ((link) => onOpenFile(decodeLink(link)))}
      >
        {markdown}
      </Markdown>
      {cutOff && <p className="mt-2 text-secondary text-muted">{t('chat.cutOff')}</p>}
      {!streaming && markdown && (
        // Beside the text where there is room, so that it covers none of it.
        <div className="absolute top-full right-0 @min-[800px]:top-0 @min-[800px]:right-auto @min-[800px]:left-full @min-[800px]:ml-1">
          <CopyTextButton getText={() => markdown} />
        </div>
      )}
    </StampedRow>
  )
})

function decodeLink(link: string): string {
  try {
    return decodeURI(link.replace(/^file:\/\//, ''))
  } catch {
    // The percent sign does not begin an escape sequence.
    return link
  }
}

/** A message that tells how long its turn took, the last one by itself and the others when asked. The room for it is always there, so that nothing moves. */
function StampedRow({
  stamp,
  className,
  children,
}: {
  stamp: TurnStampFacts | undefined
  className?: string
  children: React.ReactNode
}) {
  // Without a stamp tabIndex is undefined, so the row itself is no tab stop. The stamp is hidden
  // by its opacity alone and stays in the DOM, which lets hover and focus reveal it with CSS only.
  return (
    <div
      className={cn('group/copy focus-ring relative rounded-control', className)}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the stamp shows on focus, too
      tabIndex={stamp && 0}
    >
      {children}
      {stamp && (
        <div className="absolute top-full left-0 flex h-6 items-center opacity-0 transition-opacity group-data-last/entry:opacity-100 group-hover/copy:opacity-100 group-focus-visible/copy:opacity-100 pointer-coarse:opacity-100">
          <TurnStampRow {...stamp} />
        </div>
      )}
    </div>
  )
}

export function TurnStampRow({ endedAt, duration, tokens }: TurnStampFacts) {
  const { t } = useTranslation()
  // Date.now is handed over as the initializer and runs once, at mounting. Later renders format
  // the end against that same moment.
  const [now] = useState(Date.now)
  // A missing duration or token count turns falsy and is filtered out together with its dot. What
  // remains are differing texts, so they can serve as keys.
  const facts = [duration, tokens !== undefined && t('chat.turnTokens', { tokens })].filter(Boolean)
  return (
    <p className="flex gap-1.5 text-meta text-subtle tabular-nums">
      <time dateTime={new Date(endedAt).toISOString()}>{formatTime(endedAt, now)}</time>
      {facts.map((fact) => (
        <Fragment key={String(fact)}>
          <span aria-hidden>·</span>
          {fact}
        </Fragment>
      ))}
    </p>
  )
}

/**
 * The reason picks the sentence; the rest of the event goes on to TurnStampRow, which takes out
 * only the facts it needs.
 */
export function TurnCutRow({ by, ...stamp }: TurnCutEvent) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-wrap items-baseline gap-x-3 text-secondary text-muted">
      {t(`chat.turnCut.${by}`)}
      <TurnStampRow {...stamp} />
    </div>
  )
}

/** What the model thought, for those who want to know. It closes when the thinking ends. */
export function ReasoningRow({ event }: { event: ReasoningEvent }) {
  const { t } = useTranslation()
  const { text, streaming = false, duration } = event
  const [isOpen, toggle] = useDisclosure(event.id)
  // Remembers the last render's value, so that the end of the stream can be told from a row that
  // was never streaming.
  const [wasStreaming, setWasStreaming] = useState(streaming)
  // The new value is stored first, since the condition would otherwise hold at every pass and the
  // render would loop. The branch runs only at a change, so a person can open the finished
  // reasoning again.
  if (wasStreaming !== streaming) {
    setWasStreaming(streaming)
    if (!streaming && isOpen) toggle()
  }
  return (
    <div>
      <DisclosureButton isOpen={isOpen} onClick={toggle}>
        {streaming ? t('chat.thinking') : duration ? t('chat.thoughtFor', { duration }) : t('chat.thought')}
      </DisclosureButton>
      {isOpen && (
        <div className="mt-1 mb-2 ml-1.5 border-l border-border pl-4 wrap-anywhere whitespace-pre-wrap text-muted">
          {text}
        </div>
      )}
    </div>
  )
}

export function RetryingRow({ attempt, maxAttempts, at }: ProviderRetry) {
  const { t } = useTranslation()
  // Fixed at mounting, so the wording does not switch while the wait runs down. A retry 90 seconds
  // ahead uses the text for a later time, one 5 or exactly 60 seconds ahead the short one.
  const [shownAt] = useState(Date.now)
  // Mostly it is a matter of seconds.
  const key = at - shownAt > 60_000 ? 'chat.retryingAt' : 'chat.retrying'
  return (
    <output className="block text-pretty text-muted">
      {t(key, { attempt, maxAttempts, time: formatEnd(at, shownAt) })}
    </output>
  )
}

export function ReplyFileRow({
  path,
  label,
  onOpenFile,
}: {
  path: string
  label: string
  onOpenFile?: (path: string) => void
}) {
  const content = (
    <>
      <Icon icon={FileText} size="sm" className="text-subtle" />
      <span className="truncate font-mono text-code">{showHiddenCharacters(label)}</span>
    </>
  )
  const look = 'flex min-h-control max-w-full items-center gap-2 text-muted'
  // Where nothing can open the file, the row is a plain element instead of a button that does
  // nothing. The full path is in the title either way.
  if (!onOpenFile) {
    return (
      <div title={path} className={look}>
        {content}
      </div>
    )
  }
  return (
    <button
      type="button"
      title={path}
      className={cn('focus-ring rounded-control hover:text-fg', look)}
      onClick={() => onOpenFile(path)}
    >
      {content}
    </button>
  )
}
