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
import { mergeTranscriptMessages } from './mergeTranscript.ts'
import {
  formatHead,
  formatMessages,
  formatTail,
  readPersistedMessagesFile,
  resolveMessagesFileContext,
} from './messagesFile.ts'

/**
 * The messages file of one session. It is replaced in one step, so readers and crashes meet it whole. While the agent only
 * adds to its messages and nobody else writes the file, a write copies what is there and forms the new messages alone.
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

  /** Answers false when the new file is not the old one with more messages. */
  async #append(messages: readonly ProviderMessage[], systemPrompt?: string): Promise<boolean> {
    const written = this.#written
    if (!written || !isBeginning(written.messages, messages)) return false
    const head = this.#formatHead()
    const added = formatMessages(messages.slice(written.messages.length))
    const separator = added && written.end > Buffer.byteLength(head) ? ',' : ''
    const addition = Buffer.from(separator + added)
    const tail = Buffer.from(formatTail(systemPrompt))
    const end = written.end + addition.length
    const size = end + tail.length
    try {
      await this.#replaceFile(async (temporary) => {
        // Where the file system can, the copy shares its blocks with the original.
        await copyFile(this.#path, temporary, constants.COPYFILE_FICLONE)
        await using file = await open(temporary, 'r+')
        if (!(await isSameFile(file, written))) throw new ChangedByOthersError()
        writeAllSync(file.fd, Buffer.from(head), 0)
        writeAllSync(file.fd, Buffer.concat([addition, tail]), written.end)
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

/** The agent's messages never change, so the same objects have the same text. */
function isBeginning(messages: readonly ProviderMessage[], list: readonly ProviderMessage[]): boolean {
  return messages.length <= list.length && messages.every((message, index) => message === list[index])
}

async function isSameFile(file: FileHandle, { head, size }: WrittenFile): Promise<boolean> {
  if ((await file.stat()).size !== size) return false
  const expected = Buffer.from(head)
  const { buffer } = await file.read(Buffer.alloc(expected.length), 0, expected.length, 0)
  return buffer.equals(expected)
}
