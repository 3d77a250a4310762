import { constants } from 'node:fs'
import { copyFile, type FileHandle, mkdir, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { ProviderMessage } from '@loomdesk/engine-shared'
import {
  hasErrorCode,
  removeQuietly,
  renameOver,
  syncDirectory,
  temporaryPath,
  writeAllSync,
} from '@loomdesk/engine-shared/storage'
import { isCompactionSummary, mergeTranscriptMessages } from './mergeTranscript.ts'
import {
  formatHead,
  formatMessages,
  formatTail,
  readPersistedMessagesFile,
  resolveMessagesFileContext,
} from './messagesFile.ts'

/**
 * The messages file of one session. It is replaced in one step, so readers and crashes meet it whole. While the agent only
 * adds to its messages or sums them up, and nobody else writes the file, a write copies what is there and forms its new end
 * alone.
 */
export class Transcript {
  readonly #sessionId: string
  readonly #path: string
  #written: WrittenFile | undefined
  #lastWork: Promise<unknown> = Promise.resolve()

  constructor(sessionId: string, path: string) {
    this.#sessionId = sessionId
    this.#path = path
  }

  /** Stores what the agent holds, behind what has left its context. */
  persist(messages: readonly ProviderMessage[], systemPrompt?: string): Promise<void> {
    return this.enqueue(async () => {
      if (messages.length === 0) return
      if (await this.#append(messages, systemPrompt)) return
      await this.#write(mergeTranscriptMessages(readPersistedMessagesFile(this.#path), messages), systemPrompt)
      this.#written = this.#written && { ...this.#written, messages }
    })
  }

  /** Stores exactly these messages. */
  replace(messages: readonly ProviderMessage[]): Promise<void> {
    return this.enqueue(() => this.#write(messages))
  }

  /** Lets go of the agent's messages. The next write reads the file again. */
  forget(): void {
    this.#written = undefined
  }

  /** Runs work on the session's files when all that was asked for earlier is done. */
  enqueue<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#lastWork.then(work)
    this.#lastWork = result.catch(() => {})
    return result
  }

  async #write(messages: readonly ProviderMessage[], systemPrompt?: string): Promise<void> {
    const head = this.#formatHead()
    const body = Buffer.from(head + formatMessages(messages))
    const tail = Buffer.from(formatTail(systemPrompt))
    await mkdir(dirname(this.#path), { recursive: true })
    await this.#replaceFile(async (temporary) => {
      await using file = await open(temporary, 'wx')
      await file.writeFile(Buffer.concat([body, tail]))
      await file.sync()
    })
    this.#written = { messages, head, end: body.length, size: body.length + tail.length }
  }

  /** Answers false when the new file is not the old one with another end. */
  async #append(messages: readonly ProviderMessage[], systemPrompt?: string): Promise<boolean> {
    const written = this.#written
    const change = written && findChange(written.messages, messages)
    if (!change) return false
    const head = this.#formatHead()
    const removed = Buffer.from(formatMessages(change.removed))
    const begin = written.end - removed.length
    const added = formatMessages(change.added)
    const separator = added && removed.length === 0 && begin > Buffer.byteLength(head) ? ',' : ''
    const addition = Buffer.from(separator + added)
    const tail = Buffer.from(formatTail(systemPrompt))
    const end = begin + addition.length
    const size = end + tail.length
    try {
      await this.#replaceFile(async (temporary) => {
        // Where the file system can, the copy shares its blocks with the original.
        await copyFile(this.#path, temporary, constants.COPYFILE_FICLONE)
        await using file = await open(temporary, 'r+')
        const isKnown = (await isSameFile(file, written)) && (await hasAt(file, begin, removed))
        if (!isKnown) throw new ChangedByOthersError()
        writeAllSync(file.fd, Buffer.from(head), 0)
        writeAllSync(file.fd, Buffer.concat([addition, tail]), begin)
        await file.truncate(size)
        await file.sync()
      })
    } catch (error) {
      if (error instanceof ChangedByOthersError || hasErrorCode(error, 'ENOENT')) return false
      throw error
    }
    this.#written = { messages, head, end, size }
    return true
  }

  async #replaceFile(create: (temporary: string) => Promise<void>): Promise<void> {
    const temporary = temporaryPath(this.#path)
    try {
      await create(temporary)
      renameOver(temporary, this.#path)
    } catch (error) {
      removeQuietly(temporary)
      throw error
    }
    syncDirectory(dirname(this.#path))
  }

  #formatHead(): string {
    return formatHead(resolveMessagesFileContext(this.#sessionId), new Date())
  }
}

interface WrittenFile {
  /** What the agent held. The file ends with these. */
  messages: readonly ProviderMessage[]
  /** It names the time of the write, by which the file is known again. */
  head: string
  /** Where the last message ends. */
  end: number
  size: number
}

class ChangedByOthersError extends Error {}

/**
 * Which messages at the end of the file give way to which others, where the agent has only added some, gone on with
 * the last one or summed some up.
 * The agent's messages never change, so the same objects have the same text.
 */
function findChange(
  written: readonly ProviderMessage[],
  messages: readonly ProviderMessage[],
): Record<'removed' | 'added', readonly ProviderMessage[]> | undefined {
  const firstChange = written.findIndex((message, index) => message !== messages[index])
  if (firstChange < 0) return { removed: [], added: messages.slice(written.length) }

  const summary = messages.findIndex(isCompactionSummary)
  // An answer that grows is another message each time.
  const isLastOne = firstChange === written.length - 1 && firstChange < messages.length
  if (isLastOne && firstChange > Math.max(summary, 0)) {
    return { removed: written.slice(firstChange), added: messages.slice(firstChange) }
  }
  if (summary < 0) return undefined
  // What the agent has kept word for word follows the summary, in the file as well.
  const added = messages.slice(summary)
  const ids = new Set(added.map(({ id }) => id))
  const kept = written.findIndex(({ id }) => ids.has(id))
  const removed = kept < 0 ? [] : written.slice(kept)
  const known = new Set(added)
  return removed.every((message) => known.has(message)) ? { removed, added } : undefined
}

async function isSameFile(file: FileHandle, { head, size }: WrittenFile): Promise<boolean> {
  return (await file.stat()).size === size && hasAt(file, 0, Buffer.from(head))
}

async function hasAt(file: FileHandle, position: number, expected: Buffer): Promise<boolean> {
  const { buffer } = await file.read(Buffer.alloc(expected.length), 0, expected.length, position)
  return buffer.equals(expected)
}
