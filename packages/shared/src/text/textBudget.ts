import { isRecord } from '../json/index.ts'
import type { ContentBlock, ProviderMessage, ToolResultBlock } from '../messages/index.ts'
import { truncateMiddleToBytes, utf8ByteLength, type MarkerMaker } from './middleCut.ts'

const TRUNCATE_MARKER_BUDGET: MarkerMaker = (count) =>
  `\n[... ${count} characters left out, since the conversation is too long for one request ...]\n`

const MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES = 2_000
const MIN_TOTAL_BUDGET_MESSAGE_BYTES = 20_000

type TextKind = 'toolResult' | 'file' | 'toolInput' | 'message' | 'thinking'

/**
 * What is cut first, and how much stays of each text. What the user and the model said to each other goes last. Thinking
 * is never cut, since its signature holds for the whole.
 */
const CUT_ORDER: [TextKind, minBytes: number][] = [
  ['toolResult', MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES],
  ['file', MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES],
  ['toolInput', MIN_TOTAL_BUDGET_TOOL_RESULT_BYTES],
  ['message', MIN_TOTAL_BUDGET_MESSAGE_BYTES],
]

/**
 * Brings the text of a request under a total size by cutting single texts in the middle, the oldest first. The messages
 * that it is given stay as they are. A conversation of many short texts goes out over the limit.
 */
export function truncateToTotalTextBudget(messages: ProviderMessage[], maxTotalTextBytes: number): ProviderMessage[] {
  let overflow = countMessageTextBytes(messages) - maxTotalTextBytes
  if (overflow <= 0) return messages

  const copy = messages.map(cloneMessageForMutation)
  for (const { text, minBytes, replace } of collectTruncationCandidates(copy)) {
    if (overflow <= 0) break
    const byteLength = utf8ByteLength(text)
    if (byteLength <= minBytes) continue
    const shorter = truncateMiddleToBytes(text, Math.max(minBytes, byteLength - overflow), TRUNCATE_MARKER_BUDGET)
    replace(shorter)
    overflow -= byteLength - utf8ByteLength(shorter)
  }
  return copy
}

/** The size of all text that a model reads in these messages. Images do not count. */
export function countMessageTextBytes(messages: readonly ProviderMessage[]): number {
  let total = 0
  visitTexts(messages, (text) => {
    total += utf8ByteLength(text)
  })
  return total
}

/** Whether an entry of a tool's result is a record of the tool's own, and no text, image or file. */
export function isStructuredToolResultEntry(entry: unknown): entry is Record<string, unknown> {
  return isRecord(entry) && !isBinaryContentLike(entry) && textKeyOf(entry) === undefined
}

/** Whether a value is an image or the like, whose characters nobody reads. */
export function isBinaryContentLike(value: unknown): boolean {
  if (ArrayBuffer.isView(value)) return true
  if (!isRecord(value) || typeof (value.data ?? value.blob) !== 'string') return false
  return value.type === 'image' || typeof (value.mediaType ?? value.mimeType) === 'string'
}

interface TruncationCandidate {
  text: string
  minBytes: number
  replace(text: string): void
}

function collectTruncationCandidates(messages: readonly ProviderMessage[]): TruncationCandidate[] {
  const candidates = CUT_ORDER.map(([kind, minBytes]) => ({ kind, minBytes, found: [] as TruncationCandidate[] }))
  visitTexts(messages, (text, kind, container, key) => {
    const group = candidates.find((candidate) => candidate.kind === kind)
    const replace = (shorter: string) => void Reflect.set(container, key, shorter)
    group?.found.push({ text, minBytes: group.minBytes, replace })
  })
  return candidates.flatMap(({ found }) => found)
}

/** Receives a text with the object and the key where it stands. */
type TextVisitor = (text: string, kind: TextKind, container: object, key: string | number) => void

function visitTexts(messages: readonly ProviderMessage[], visit: TextVisitor): void {
  for (const message of messages) {
    if (typeof message.content === 'string') visit(message.content, 'message', message, 'content')
    else for (const block of message.content) visitBlockTexts(block, visit)
  }
}

function visitBlockTexts(block: ContentBlock, visit: TextVisitor): void {
  switch (block.type) {
    case 'text':
      visit(block.text, 'message', block, 'text')
      break
    case 'thinking':
      visit(block.thinking, 'thinking', block, 'thinking')
      break
    case 'file':
      visit(block.content, 'file', block, 'content')
      break
    case 'tool_use':
      visitNestedTexts(block, 'input', 'toolInput', visit)
      break
    case 'tool_result':
      visitResultTexts(block, visit)
      break
    case 'image':
    case 'redacted_thinking':
      break
  }
}

function visitResultTexts(block: ToolResultBlock, visit: TextVisitor): void {
  if (!Array.isArray(block.content)) {
    visitNestedTexts(block, 'content', 'toolResult', visit)
    return
  }
  for (const [index, entry] of block.content.entries()) {
    const textKey = isRecord(entry) ? textKeyOf(entry) : undefined
    if (isRecord(entry) && textKey) visitNestedTexts(entry, textKey, 'toolResult', visit)
    else visitNestedTexts(block.content, index, 'toolResult', visit)
  }
}

/** Text and file entries have one text that counts; their other members only describe it. */
function textKeyOf(entry: Record<string, unknown>): 'text' | 'content' | undefined {
  if (entry.type === 'text' && typeof entry.text === 'string') return 'text'
  return entry.type === 'file' && typeof entry.content === 'string' ? 'content' : undefined
}

function visitNestedTexts(container: object, key: string | number, kind: TextKind, visit: TextVisitor): void {
  const value: unknown = Reflect.get(container, key)
  if (typeof value === 'string') visit(value, kind, container, key)
  else if (Array.isArray(value)) for (const index of value.keys()) visitNestedTexts(value, index, kind, visit)
  else if (isRecord(value) && !isBinaryContentLike(value)) {
    for (const name of Object.keys(value)) visitNestedTexts(value, name, kind, visit)
  }
}

function cloneMessageForMutation(message: ProviderMessage): ProviderMessage {
  const { content } = message
  return { ...message, content: typeof content === 'string' ? content : content.map(cloneContentBlockForMutation) }
}

function cloneContentBlockForMutation(block: ContentBlock): ContentBlock {
  if (block.type === 'tool_use') return { ...block, input: deepCloneJsonLike(block.input) }
  if (block.type === 'tool_result') return { ...block, content: deepCloneJsonLike(block.content) }
  return { ...block }
}

/** Copies lists and records at every depth. Binary content is shared. */
function deepCloneJsonLike<T>(value: T): T
function deepCloneJsonLike(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((item: unknown) => deepCloneJsonLike(item))
  if (!isRecord(value) || isBinaryContentLike(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, deepCloneJsonLike(member)]))
}
