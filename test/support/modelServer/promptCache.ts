import { createHash } from 'node:crypto'
import { isRecord } from '@loomdesk/engine-shared'
import { type JsonObject, listOf } from './api.ts'

/** A mark finds what was stored this many blocks before it, and not further back. */
const LOOKBACK = 20

/**
 * Keeps the beginnings of conversations up to the marks that a client sets, as Claude's hosts do. A mark beside the
 * messages stands for one at their end.
 */
export class PromptCache {
  readonly #stored = new Set<string>()

  /** How many characters of a request were read from the cache, and how many are new in it. */
  take(body: JsonObject): { read: number; written: number } {
    const hash = createHash('sha256').update(String(body.session_id))
    const beginnings: { id: string; length: number }[] = []
    const marks: number[] = []
    let length = 0
    for (const { cache_control: mark, ...block } of blocksOf(body)) {
      const text = JSON.stringify(block)
      length += text.length
      beginnings.push({ id: hash.update(text).copy().digest('hex'), length })
      if (mark) marks.push(beginnings.length - 1)
    }
    if (body.cache_control) marks.push(beginnings.length - 1)

    const known = marks.flatMap((mark) => beginnings.slice(Math.max(0, mark - LOOKBACK), mark + 1))
    const read = Math.max(0, ...known.filter(({ id }) => this.#stored.has(id)).map((beginning) => beginning.length))
    const marked = marks.map((mark) => beginnings[mark]).filter((beginning) => beginning !== undefined)
    for (const { id } of marked) this.#stored.add(id)
    return { read, written: Math.max(0, ...marked.map((beginning) => beginning.length - read)) }
  }
}

/** Tools, system prompt and messages in the order in which a model reads them, each part of a message by itself. */
function blocksOf({ tools, system, messages }: JsonObject): JsonObject[] {
  const parts = listOf(messages).flatMap(({ content, ...message }) => {
    const blocks = Array.isArray(content) ? content.filter(isRecord) : [{ type: 'text', text: content }]
    return blocks.map((block) => ({ ...message, ...block }))
  })
  return [...listOf(tools), ...listOf(system), ...parts]
}
