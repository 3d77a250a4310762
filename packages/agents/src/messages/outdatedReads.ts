import type { ContentBlock, ProviderMessage, ToolResultBlock } from '@loomdesk/engine-shared'
import type { MessageBuilderOptions } from './messageBuilderOptions.ts'
import { hasTextLongerThan } from './messageTexts.ts'
import {
  extractLocatorsFromReadToolInput,
  isFullFileRead,
  isReadTool,
  type ReadLocator,
  toReadLocatorKey,
} from './readLocators.ts'
import { type FileRead, findFileReads, replaceOutdatedReadContent } from './readResults.ts'

/** An answer of the read tool. */
interface ReadResult {
  toolUseId: string
  requested: readonly ReadLocator[]
  /** The reads in it whose content is replaced. */
  replacedKeys: Set<string>
}

interface IndexedRead extends FileRead {
  result: ReadResult
}

type Limits = Pick<
  Required<MessageBuilderOptions>,
  'minOutdatedRewriteBytes' | 'maxToolResultChars' | 'maxFileContentChars'
>

/**
 * Knows which file contents in a conversation have been read again later. Replacing one changes an old message, and the
 * provider then has to read everything behind it anew. So it happens rarely: once enough bytes have come together, all
 * of them go. When that is depends on the conversation alone, not on how often it is sent.
 */
export class OutdatedReads {
  readonly #limits: Limits
  /** Outlives changes of the conversation, so that content which was replaced does not come back. */
  readonly #committedRewrites = new Set<string>()

  #indexedMessageCount = 0
  #indexedTail: ProviderMessage | undefined
  readonly #requestedByToolUseId = new Map<string, ReadLocator[]>()
  readonly #results = new Map<ToolResultBlock, ReadResult>()
  readonly #currentReadsByPath = new Map<string, IndexedRead[]>()
  #waitingReads: IndexedRead[] = []
  #waitingBytes = 0

  constructor(limits: Limits) {
    this.#limits = limits
  }

  /** Has to see the conversation before `replaceIn`. Only what is new since the last time is looked at. */
  reindex(messages: readonly ProviderMessage[]): void {
    const count = this.#indexedMessageCount
    if (count > 0 && messages[count - 1] !== this.#indexedTail) this.#resetIndexes()
    for (let index = this.#indexedMessageCount; index < messages.length; index++) {
      const content = messages[index]?.content
      if (typeof content === 'object') content.forEach((block) => this.#indexBlock(block))
    }
    this.#indexedMessageCount = messages.length
    this.#indexedTail = messages.at(-1)
  }

  replaceIn(block: ToolResultBlock): ToolResultBlock {
    const result = this.#results.get(block)
    if (!result || result.replacedKeys.size === 0) return block
    return { ...block, content: replaceOutdatedReadContent(block.content, result.requested, result.replacedKeys) }
  }

  #indexBlock(block: ContentBlock): void {
    if (block.type === 'file') {
      const isCut = block.content.length > this.#limits.maxFileContentChars
      this.#supersede({ path: block.path, startLine: null, endLine: null }, isCut)
    } else if (block.type === 'tool_use') {
      // Some models reuse the ids of earlier tool calls.
      if (isReadTool(block.name)) {
        this.#requestedByToolUseId.set(block.id, extractLocatorsFromReadToolInput(block.input))
      } else {
        this.#requestedByToolUseId.delete(block.id)
      }
    } else if (block.type === 'tool_result' && !block.is_error) {
      const toolUseId = block.tool_use_id
      const requested = this.#requestedByToolUseId.get(toolUseId)
      if (requested) this.#indexResult(block, { toolUseId, requested, replacedKeys: new Set() })
    }
  }

  #indexResult(block: ToolResultBlock, result: ReadResult): void {
    const reads = findFileReads(block.content, result.requested)
    // One answer may hold several parts of a file. They do not replace each other.
    const isCut = hasTextLongerThan(this.#limits.maxToolResultChars, block.content)
    for (const { locator } of reads) this.#supersede(locator, isCut)
    for (const read of reads) {
      const current = this.#currentReadsByPath.get(read.locator.path)
      if (current) current.push({ ...read, result })
      else this.#currentReadsByPath.set(read.locator.path, [{ ...read, result }])
    }
    this.#results.set(block, result)
  }

  /** The content of a file that stands further up counts no more. One that is sent cut may lack what its parts show. */
  #supersede(locator: ReadLocator, isCut: boolean): void {
    const current = this.#currentReadsByPath.get(locator.path)
    if (!current) return
    const key = toReadLocatorKey(locator)
    const holdsAllParts = isFullFileRead(locator) && !isCut
    const isOutdated = (read: IndexedRead) => read.key === key || holdsAllParts
    for (const read of current.filter(isOutdated)) {
      if (this.#committedRewrites.has(toRewriteId(read))) {
        read.result.replacedKeys.add(read.key)
      } else {
        this.#waitingReads.push(read)
        this.#waitingBytes += read.byteLength
      }
    }
    this.#currentReadsByPath.set(
      locator.path,
      current.filter((read) => !isOutdated(read)),
    )
    if (this.#waitingBytes >= this.#limits.minOutdatedRewriteBytes) this.#commitOutdatedRewrites()
  }

  #commitOutdatedRewrites(): void {
    for (const read of this.#waitingReads) {
      this.#committedRewrites.add(toRewriteId(read))
      read.result.replacedKeys.add(read.key)
    }
    this.#waitingReads = []
    this.#waitingBytes = 0
  }

  #resetIndexes(): void {
    this.#indexedMessageCount = 0
    this.#requestedByToolUseId.clear()
    this.#results.clear()
    this.#currentReadsByPath.clear()
    this.#waitingReads = []
    this.#waitingBytes = 0
  }
}

function toRewriteId({ result, key }: IndexedRead): string {
  return `${result.toolUseId} ${key}`
}
