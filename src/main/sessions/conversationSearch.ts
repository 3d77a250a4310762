import { opensTurn } from '@loomdesk/engine-core/sessions'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import type { LiveBlock, SessionSearchHit, SessionSearchInput } from '@loomdesk/ipc/areas/session'
import type { z } from 'zod'
import { withoutMarkup } from '../../shared/withoutMarkup.ts'
import { findAnswerStart, readBetweenTurns } from './sessionSnapshots.ts'

const BEFORE_MATCH = 120
const PREVIEW_LENGTH = 300

export type SessionSearch = z.output<typeof SessionSearchInput>

type Said = Pick<SessionSearchHit, 'messageId' | 'role'> & { text: string }

/** Finds a text in what people and agents have said, up to the word that the agent is writing now. */
export async function searchMessages(
  needs: Parameters<typeof readBetweenTurns>[0],
  { sessionId, query, limit }: SessionSearch,
): Promise<SessionSearchHit[]> {
  const messages = await readBetweenTurns(needs, sessionId)
  const turn = needs.turns.get(sessionId)
  const stored = turn ? messages.slice(0, findAnswerStart(messages, turn.startedAt)) : messages
  const said = [...stored.map(toSaid), ...(turn?.live.blocks.map(blockToSaid) ?? [])]
  const needle = query.toLowerCase()
  const hits: SessionSearchHit[] = []
  for (let messageIndex = said.length - 1; messageIndex >= 0 && hits.length < limit; messageIndex -= 1) {
    const entry = said[messageIndex]
    if (!entry) continue
    const { messageId, role, text } = entry
    // People look for what they have read, and some of it is a link or stands out.
    const shown = withoutMarkup(text)
    const preview = findPreview(text, needle) ?? (shown === text ? undefined : findPreview(shown, needle))
    if (preview !== undefined) hits.push({ messageId, role, preview, messageIndex })
  }
  return hits.toReversed()
}

function findPreview(text: string, needle: string): string | undefined {
  const place = text.toLowerCase().indexOf(needle)
  if (place < 0) return undefined
  const start = Math.max(0, place - BEFORE_MATCH)
  const end = start + PREVIEW_LENGTH
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`
}

/** Nothing for what people do not see, such as results of tools and what was written for the agent alone. */
function toSaid(message: ProviderMessage): Said | undefined {
  const { id, role, content, metadata } = message
  const isSeen = role === 'assistant' || (opensTurn(message) && metadata?.kind !== 'application')
  if (!id || !isSeen) return undefined
  const texts =
    typeof content === 'string' ? [content] : content.flatMap((block) => ('text' in block ? [block.text] : []))
  return { messageId: id, role, text: texts.join('\n') }
}

function blockToSaid(block: LiveBlock): Said | undefined {
  if (block.kind !== 'text' && block.kind !== 'user') return undefined
  return { messageId: block.id, role: block.kind === 'user' ? 'user' : 'assistant', text: block.text }
}
