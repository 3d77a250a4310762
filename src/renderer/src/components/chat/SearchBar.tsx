/*
 * Searches a session's messages over IPC and walks through the hits. Typing starts a delayed
 * `search`, which stores its answer through `show`; buttons, keys and the menu also end in `show`,
 * so the stored place and the match reported to `onShow` stay together. Hits are tied to the
 * `revision` they were found under, and stepping after a change searches again first. Answers to a
 * text that is no longer the latest are dropped.
 */
import type { SessionSearchHit } from '@loomdesk/ipc/areas/session'
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import { type KeyboardEvent, type Ref, useEffect, useRef, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
  SearchInput,
} from '../ui/index.ts'

interface SearchBarProps {
  sessionId: string
  ref: Ref<HTMLInputElement>
  /** Changes when messages may have got other ids. */
  revision: number
  /** Brings a match into view. Nothing when there is none. */
  onShow(hit: SessionSearchHit | undefined, query: string): void
  /** `returns` when the person goes back to where they were reading. */
  onClose(returns: boolean): void
}

/**
 * Kept as one state so that the place, the hits and their query change together. `query` is the
 * text that was answered, which can lag behind the input field.
 */
interface Found {
  query: string
  hits: readonly SessionSearchHit[]
  /** The one in view. */
  at: number
  /**
   * The `revision` prop at the time of the search; if it differs from the current one, the message
   * ids in `hits` may no longer fit.
   */
  revision: number
}

const TYPING_PAUSE_MS = 120

/** Finds a text in the whole conversation, and steps from match to match. The newest is shown first. */
export function SearchBar({ sessionId, ref, revision, onShow, onClose }: SearchBarProps) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const [found, setFound] = useState<Found>({ query: '', hits: [], at: 0, revision })
  const [hasFailed, setFailed] = useState(false)
  const { hits, at } = found
  const typing = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** What was searched for last. The answer to anything earlier is outdated. */
  const latest = useRef('')
  // A search still waiting for its pause must not start after the bar is gone.
  useEffect(() => () => clearTimeout(typing.current), [])

  const show = (next: Found) => {
    setFound(next)
    onShow(next.hits[next.at], next.query)
  }
  /** `choose` tells which of the matches to show. */
  const search = async (text: string, choose: (next: readonly SessionSearchHit[]) => number) => {
    // Checked after the wait, for success and failure alike: a slow answer to "ab" must not
    // replace the hits for "abc".
    const isWanted = () => latest.current === text
    latest.current = text
    try {
      // An empty text needs no call; it clears the hits and, through `show`, reports that there is
      // no match.
      const next = text === '' ? [] : await invoke('session:search', { sessionId, query: text })
      if (!isWanted()) return
      setFailed(false)
      show({ query: text, hits: next, at: choose(next), revision })
    } catch {
      if (isWanted()) setFailed(true)
    }
  }
  const type = (typed: string) => {
    setQuery(typed)
    clearTimeout(typing.current)
    // The timer passes the trimmed text and the chooser on to `search`. The last hit is chosen;
    // with no hits this gives -1, so `hits[at]` is undefined and `onShow` gets no match.
    typing.current = setTimeout(search, TYPING_PAUSE_MS, typed.trim(), (next: readonly unknown[]) => next.length - 1)
  }
  const step = (by: number) => {
    // Wraps around at both ends. Adding `count` keeps the remainder from going negative: of 5
    // hits, one step back from 0 gives (0 - 1 + 5) % 5 = 4, and one step on from 4 gives 10 % 5 =
    // 0 after the same addition.
    const next = (count: number, from: number) => (count === 0 ? 0 : (from + by + count) % count)
    if (found.revision === revision) {
      if (hits.length > 0) show({ ...found, at: next(hits.length, at) })
      return
    }
    // Ids may have changed, so the current match is found again by its message's index, and the
    // step is taken from there in the new hits.
    const place = hits[at]?.messageIndex
    void search(found.query, (again) =>
      next(
        again.length,
        again.findIndex((hit) => hit.messageIndex === place),
      ),
    )
  }
  const handleKey = (event: KeyboardEvent) => {
    // Enter goes to the previous hit, towards older messages, and Shift+Enter to the next. Keys
    // that are not listed give undefined and are left to the input field.
    const steps: Record<string, number> = { Enter: event.shiftKey ? 1 : -1, ArrowDown: 1, ArrowUp: -1 }
    const by = steps[event.key]
    if (event.key === 'Escape') onClose(true)
    else if (by) step(by)
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  // False while the field holds a text that has not been answered yet, so "none" does not flash up
  // during typing. Blanks at the ends do not count, as the search trims them too.
  const isDone = found.query === query.trim() && found.query !== ''
  const result = hasFailed ? t('chatSearch.failed') : isDone && hits.length === 0 && t('chatSearch.none')
  return (
    <search className="border-b border-border bg-surface">
      <div className="mx-auto flex max-w-188 items-center gap-1 px-4 py-1.5">
        <SearchInput
          label={t('chatSearch.field')}
          className="min-w-0 flex-1"
          ref={ref}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just opened it
          autoFocus
          value={query}
          onChange={({ target }) => type(target.value)}
          onKeyDown={handleKey}
        />
        <output className="px-2 text-secondary text-muted">{result}</output>
        {!result && hits.length > 0 && (
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <Button variant="ghost" size="sm" title={t('chatSearch.all')} className="tabular-nums">
                {t('chatSearch.place', { place: at + 1, count: hits.length })}
              </Button>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end" className="w-120 max-w-[calc(100vw-1rem)]">
              {hits.map((hit, index) => (
                <DropdownMenuItem key={hit.messageId} onSelect={() => show({ ...found, at: index })}>
                  <Preview text={hit.preview} query={found.query} />
                </DropdownMenuItem>
              ))}
            </DropdownMenuContent>
          </DropdownMenu>
        )}
        <IconButton
          icon={ChevronUp}
          label={t('chatSearch.previous')}
          disabled={hits.length === 0}
          onClick={() => step(-1)}
        />
        <IconButton
          icon={ChevronDown}
          label={t('chatSearch.next')}
          disabled={hits.length === 0}
          onClick={() => step(1)}
        />
        <IconButton icon={X} label={t('chatSearch.close')} onClick={() => onClose(false)} />
      </div>
    </search>
  )
}

/** Two lines that begin shortly before the match. */
function Preview({ text, query }: { text: string; query: string }) {
  // Case is ignored for finding the place, but the pieces are cut from the original text.
  const place = text.toLowerCase().indexOf(query.toLowerCase())
  if (place < 0) return <span className="line-clamp-2">{text}</span>
  const end = place + query.length
  // With a match at 100 the preview begins at 60, after an ellipsis; with a match at 12 it begins
  // at 0 and has none.
  const start = Math.max(0, place - 40)
  return (
    <span className="line-clamp-2">
      {start > 0 && '…'}
      {text.slice(start, place)}
      <mark className="rounded-xs bg-accent/32 text-fg">{text.slice(place, end)}</mark>
      {text.slice(end)}
    </span>
  )
}
