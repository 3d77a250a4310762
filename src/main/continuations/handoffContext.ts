import { isCompactionSummary } from '@loomdesk/engine-core/sessions'
import { type ProviderMessage, truncateMiddleByChars, TRUNCATE_MARKER_DEFAULT } from '@loomdesk/engine-shared'
import { textOf, toReadableMessages } from '../sessions/index.ts'

const MAX_CONTEXT = 24_000
const MAX_SUMMARY = 12_000

/** Tells of a conversation to the agent that goes on with it: what was summed up last, and the newest that was said. */
export function buildHandoffContext(messages: readonly ProviderMessage[]): string {
  const summary = messages.findLast(isCompactionSummary)
  const sections = summary ? [`Summary of what came before:\n${shorten(textOf(summary), MAX_SUMMARY)}`] : []
  let room = MAX_CONTEXT - sections.join('').length
  const lines: string[] = []
  for (const message of toReadableMessages(messages).toReversed()) {
    const text = textOf(message)
    if (text === '' || message.metadata?.internal || message.metadata?.kind === 'application') continue
    // No quoted page may speak as the person.
    const line = `${message.role === 'user' ? 'User' : 'Assistant'}: ${text.replaceAll('\n', '\n  ')}`
    if (line.length > room && lines.length > 0) break
    lines.unshift(shorten(line, room))
    room -= line.length + 1
  }
  return [...sections, lines.join('\n')].join('\n\n').trim()
}

function shorten(text: string, length: number): string {
  return truncateMiddleByChars(text, length, TRUNCATE_MARKER_DEFAULT)
}
