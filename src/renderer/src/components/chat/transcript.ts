/*
 * Turns stored messages into the flat list of rows that a conversation shows, and notes for each
 * row which message it came from. A first pass records where calls and results stand, because a
 * result arrives in a later message than its call. A second pass then projects answers block by
 * block and prompts into at most one row. normalizeTranscript also ends the calls that no running
 * turn can finish, while projectMessagesIndexed skips that step.
 */
import { type ContentBlock, type ProviderMessage, withAttachmentNames } from '@loomdesk/engine-shared/browser'
import { formatDuration } from '../../i18n/format.ts'
import { readSentPrompt } from '../sessions/sentPrompt.ts'
import type { ChatEvent, UserEvent } from './chatEvent.ts'
import { describeToolCall, endCall, firstLine } from './toolCalls.ts'

/**
 * The two lists run in parallel, so whoever drops or inserts a row must do the same in both.
 */
export interface Projection {
  rows: ChatEvent[]
  /** For each row, the place in the transcript of the message that it came from. */
  sourceIndex: number[]
}

/** Where the transcript holds each tool call and its result, by the call's id. */
export interface TranscriptLookups {
  /**
   * When an id occurs twice, the later block replaces the earlier one in either map.
   */
  toolUses: Map<string, { messageIndex: number; name: string }>
  toolResults: Map<string, { messageIndex: number; isError: boolean }>
}

/**
 * A stored transcript as the rows of a conversation. A call without a result was left by a turn that is over, unless it
 * stands in the last message and the running turn, whose place the option gives, still writes that one.
 */
export function normalizeTranscript(
  messages: readonly ProviderMessage[],
  { activeSourceIndex }: { activeSourceIndex?: number } = {},
): Projection & { lookups: TranscriptLookups } {
  const lookups = buildTranscriptLookups(messages)
  const { rows, sourceIndex } = project(messages, lookups)
  // Both conditions are needed: with two messages and an active index of 0, message 0 is no longer
  // the last, so its calls are ended. Without an active index no row is live.
  const isLive = (index: number) => index === activeSourceIndex && index === messages.length - 1
  return {
    rows: rows.map((row, place) => (isLive(sourceIndex[place] ?? -1) ? row : endCall(row))),
    sourceIndex,
    lookups,
  }
}

export function projectMessagesIndexed(messages: readonly ProviderMessage[]): Projection {
  return project(messages, buildTranscriptLookups(messages))
}

function buildTranscriptLookups(messages: readonly ProviderMessage[]): TranscriptLookups {
  const toolUses: TranscriptLookups['toolUses'] = new Map()
  const toolResults: TranscriptLookups['toolResults'] = new Map()
  for (const [messageIndex, { content }] of messages.entries()) {
    if (typeof content === 'string') continue
    for (const block of content) {
      // A call with an empty name is recorded as 'tool'.
      if (block.type === 'tool_use') toolUses.set(block.id, { messageIndex, name: block.name || 'tool' })
      if (block.type === 'tool_result') {
        toolResults.set(block.tool_use_id, { messageIndex, isError: block.is_error === true })
      }
    }
  }
  return { toolUses, toolResults }
}

function project(messages: readonly ProviderMessage[], { toolResults }: TranscriptLookups): Projection {
  const findResult = (toolCallId: string) => {
    const found = toolResults.get(toolCallId)
    if (!found) return undefined
    // The lookup holds only the place, so the block is searched again. Taking the last match
    // agrees with the map, where the last duplicate wins, so that content and error flag belong to
    // the same block.
    const block = blocksOf(messages[found.messageIndex]).findLast(
      (candidate) => candidate.type === 'tool_result' && candidate.tool_use_id === toolCallId,
    )
    return block?.type === 'tool_result' ? { content: block.content, isError: found.isError } : undefined
  }

  const rows: ChatEvent[] = []
  const sourceIndex: number[] = []
  for (const [index, message] of messages.entries()) {
    // The fallback depends on the position, so it changes when an earlier message is removed.
    const id = message.id ?? `m${index}`
    const own = message.role === 'assistant' ? projectAnswer(id, blocksOf(message), findResult) : []
    const end = own.at(-1)
    // Only the first reasoning row gets the duration, which is measured for the message as a
    // whole. A time of 0 shows none.
    const thought = own.find((row) => row.kind === 'reasoning')
    const { thoughtMs } = message.metadata ?? {}
    if (thought && thoughtMs) thought.duration = formatDuration(thoughtMs)
    // A cut message that ends with a tool call or another row that is not text gets no mark.
    if (message.metadata?.cutOff && end?.kind === 'assistant') end.cutOff = true
    if (message.role === 'user') own.push(...projectPrompt(id, message))
    for (const row of own) {
      rows.push(row)
      sourceIndex.push(index)
    }
  }
  return { rows, sourceIndex }
}

function projectPrompt(id: string, message: ProviderMessage): UserEvent[] {
  const { clientMessageId, kind, label, labelValues } = message.metadata ?? {}
  // The key is left out when there is no time, instead of being present as undefined.
  const sentAt = message.ts === undefined ? {} : { sentAt: message.ts }
  if (kind === 'application') {
    const texts = blocksOf(message).flatMap((block) => (block.type === 'text' ? [block.text] : []))
    // The text that the agent received is kept only along with label values. Otherwise the row has
    // just its label.
    const heading = labelValues && { labelValues, prompt: texts.join('\n\n') }
    return [{ kind: 'user', id, text: '', label: String(label), ...heading, ...sentAt }]
  }
  const sent = readSentPrompt(message)
  // Messages that no person wrote, such as those that only carry tool results, end here without a
  // row.
  if (!sent) return []
  const { text, images, attachments } = sent
  return [
    {
      kind: 'user',
      id,
      text: withAttachmentNames(text, attachments),
      ...(images.length > 0 && { attachments: images }),
      ...(clientMessageId && { clientMessageId }),
      ...sentAt,
    },
  ]
}

function projectAnswer(
  messageId: string,
  blocks: readonly ContentBlock[],
  findResult: (toolCallId: string) => { content: unknown; isError: boolean } | undefined,
): ChatEvent[] {
  const rows: ChatEvent[] = []
  let previous: ContentBlock['type'] | undefined
  for (const block of blocks) {
    // Counts rows, not blocks, so a thought that joins the one before uses up no number.
    const id = `${messageId}-${rows.length}`
    const last = rows.at(-1)
    if (block.type === 'thinking') {
      // Only thoughts that directly follow one another are joined. The summary stays the first
      // line of the first one.
      if (previous === 'thinking' && last?.kind === 'reasoning') last.text += `\n\n${block.thinking}`
      else rows.push({ kind: 'reasoning', id, summary: firstLine(block.thinking), text: block.thinking })
    } else if (block.type === 'text') {
      rows.push({ kind: 'assistant', id, markdown: block.text })
    } else if (block.type === 'image') {
      rows.push({ kind: 'image', id, src: `data:${block.mediaType};base64,${block.data}` })
    } else if (block.type === 'file') {
      // Splits at both kinds of separator. A path that ends with one has an empty last part and is
      // shown whole.
      rows.push({ kind: 'file', id, path: block.path, label: block.path.split(/[/\\]/).at(-1) || block.path })
    } else if (block.type === 'tool_use') {
      const { id: toolCallId, name, input } = block
      rows.push(describeToolCall({ id, toolCallId, name, input, result: findResult(toolCallId) }))
    }
    // Set for blocks without a row as well, so that even these keep two thoughts apart.
    previous = block.type
  }
  return rows
}

function blocksOf(message: ProviderMessage | undefined): readonly ContentBlock[] {
  if (!message) return []
  // A plain string becomes a single text block, so that callers handle one form only.
  return typeof message.content === 'string' ? [{ type: 'text', text: message.content }] : message.content
}
