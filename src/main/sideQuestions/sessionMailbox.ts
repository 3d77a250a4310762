import { join } from 'node:path'
import { readJsonFile, withFileLock, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

const MailboxMessage = z.object({
  id: z.string(),
  sourceSessionId: z.string(),
  targetSessionId: z.string(),
  /** The same message is kept once. */
  correlationId: z.string().optional(),
  text: z.string(),
  status: z.enum(['queued', 'read']),
  createdAt: z.number(),
})
type MailboxMessage = z.infer<typeof MailboxMessage>

const MailboxFile = z.object({ messages: z.array(z.unknown()) })
type MailboxFile = z.infer<typeof MailboxFile>

/** What sessions have sent to each other, in `session-mailbox.json`. */
export class SessionMailbox {
  readonly #path: string
  readonly #log: ServiceBase['log']
  readonly #now: () => number

  constructor({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#path = join(dataDir, 'session-mailbox.json')
    this.#log = log
    this.#now = now
  }

  /** It is safe on the disk when this returns. */
  async send(
    message: Pick<MailboxMessage, 'correlationId' | 'sourceSessionId' | 'targetSessionId' | 'text'>,
  ): Promise<MailboxMessage> {
    const sent: MailboxMessage = { ...message, id: crypto.randomUUID(), status: 'queued', createdAt: this.#now() }
    await this.#change((messages) => [...messages, sent])
    return sent
  }

  /** What has come for a session, oldest first. */
  list(sessionId: string): MailboxMessage[] {
    return this.#read().filter(({ targetSessionId }) => targetSessionId === sessionId)
  }

  removeSession(sessionId: string): Promise<void> {
    return this.#change((messages) => messages.filter(({ targetSessionId }) => targetSessionId !== sessionId))
  }

  async #change(change: (messages: MailboxMessage[]) => MailboxMessage[]): Promise<void> {
    await withFileLock(this.#path, () => writeJsonAtomic(this.#path, { messages: change(this.#read()) }))
  }

  #read(): MailboxMessage[] {
    const { messages } = readJsonFile<MailboxFile>(this.#path, {
      fallback: { messages: [] },
      validate: (value): value is MailboxFile => MailboxFile.safeParse(value).success,
      onCorrupt: (corruption) => this.#log.error(corruption, 'What sessions have sent to each other is unreadable'),
    })
    return messages.flatMap((message) => MailboxMessage.safeParse(message).data ?? [])
  }
}
