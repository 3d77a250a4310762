import { rewriteTexts } from '@loomdesk/engine-agents'
import { formatDisplayUserInput, type ProviderMessage } from '@loomdesk/engine-shared'
import { isContextMessage } from './mergeTranscript.ts'

/** The default that the tool for agents names. */
const DEFAULT_MAX_RESULTS = 8
const HIT_CHAR_LIMIT = 4000
/** Of all hits that an agent gets at once. */
export const TRANSCRIPT_TOTAL_CHAR_LIMIT = 24_000

export interface TranscriptSearch {
  /** Words, whatever their capitals. */
  query: string
  messages: readonly ProviderMessage[]
  maxResults?: number
}

interface TranscriptHit {
  messageId: string
  role: ProviderMessage['role']
  /** What stands around the first word, where the message is too long. */
  text: string
  truncated: boolean
  score: number
}

export interface TranscriptHits {
  /** The best come first, and of equal ones the newest. */
  hits: TranscriptHit[]
  /** How many were left out, since all together have a limit of characters. */
  omitted: number
  searchedMessages: number
}

/** Finds what people, agents and their tools have said. Summaries tell it again, so they do not count. */
export function searchSessionTranscript({ query, messages, maxResults }: TranscriptSearch): TranscriptHits {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (words.length === 0) return { hits: [], omitted: 0, searchedMessages: messages.length }
  const searched = messages.flatMap((message) => {
    const text = isContextMessage(message) ? '' : readText(message)
    return message.id && text.trim() !== '' ? [{ messageId: message.id, role: message.role, text }] : []
  })
  const found = searched
    .map((entry) => ({ ...entry, ...scoreText(entry.text, words) }))
    .filter(({ score }) => score > 0)
    .toReversed()
    .toSorted((one, other) => other.score - one.score)
    .slice(0, Math.max(1, Math.trunc(maxResults ?? DEFAULT_MAX_RESULTS)))

  const hits: TranscriptHit[] = []
  let taken = 0
  for (const { messageId, role, text, score, place } of found) {
    const excerpt = text.length > HIT_CHAR_LIMIT ? cutAround(text, place) : text
    if (taken > 0 && taken + excerpt.length > TRANSCRIPT_TOTAL_CHAR_LIMIT) continue
    taken += excerpt.length
    hits.push({ messageId, role, text: excerpt, truncated: excerpt.length < text.length, score })
  }
  return { hits, omitted: found.length - hits.length, searchedMessages: searched.length }
}

/** Each word counts: most as the whole text, then at its beginning. The place is that of the first word found. */
function scoreText(text: string, words: readonly string[]): { score: number; place: number } {
  const lower = text.toLowerCase()
  let score = 0
  let place = Infinity
  for (const word of words) {
    const at = lower.indexOf(word)
    if (at < 0) continue
    score += lower.length === word.length ? 10 : at === 0 ? 5 : 2
    place = Math.min(place, at)
  }
  return { score, place }
}

function cutAround(text: string, place: number): string {
  const start = Math.max(0, Math.min(place - HIT_CHAR_LIMIT / 4, text.length - HIT_CHAR_LIMIT))
  return text.slice(start, start + HIT_CHAR_LIMIT)
}

/** Without thoughts, and without what earlier searches have found. */
function readText(message: ProviderMessage): string {
  const texts: string[] = []
  const content =
    typeof message.content === 'string'
      ? message.content
      : message.content.filter((block) => block.type !== 'tool_result' || block.name !== 'search_history')
  rewriteTexts([{ ...message, content }], (text, kind) => {
    if (kind === 'user') texts.push(formatDisplayUserInput(text))
    if (kind === 'assistant' || kind === 'tool-result') texts.push(text)
    return text
  })
  return texts.join('\n')
}
