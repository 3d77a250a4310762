/*
 * Stores messages between sessions in one JSON file and validates its shape with zod. Sending and
 * removing both go through one private change method, which replaces the list of messages, while
 * listing filters what the file holds by the receiving session. Nothing is kept in the object
 * besides the file and the clock.
 */
import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

/**
 * A loose object keeps fields that it does not know, so rewriting the file does not drop them.
 */
const MailboxMessage = z.looseObject({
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

const MailboxFile = z.looseObject({ messages: z.array(MailboxMessage) })

/** What sessions have sent to each other, in `session-mailbox.json`. */
export class SessionMailbox {
  readonly #file: StoredFile<z.infer<typeof MailboxFile>>
  readonly #now: () => number

  constructor({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>) {
    this.#file = new StoredFile(join(dataDir, 'session-mailbox.json'), {
      schema: MailboxFile,
      empty: { messages: [] },
      onDamage: (damage) => log.error(damage, 'What sessions have sent to each other is damaged'),
    })
    this.#now = now
  }

  /** It is safe on the disk when this returns. */
  async send(
    message: Pick<MailboxMessage, 'correlationId' | 'sourceSessionId' | 'targetSessionId' | 'text'>,
  ): Promise<MailboxMessage> {
    // The id, status and time come after the spread, so a caller's message cannot override them.
    const sent: MailboxMessage = { ...message, id: crypto.randomUUID(), status: 'queued', createdAt: this.#now() }
    await this.#change((messages) => [...messages, sent])
    return sent
  }

  /** What has come for a session, oldest first. */
  list(sessionId: string): MailboxMessage[] {
    // No sorting is needed, since send appends to the end.
    return this.#file.read().messages.filter(({ targetSessionId }) => targetSessionId === sessionId)
  }

  /**
   * Drops what was sent to the session. What it has sent to others stays with them.
   */
  removeSession(sessionId: string): Promise<void> {
    return this.#change((messages) => messages.filter(({ targetSessionId }) => targetSessionId !== sessionId))
  }

  async #change(change: (messages: MailboxMessage[]) => MailboxMessage[]): Promise<void> {
    // Spreading the file first preserves unknown fields beside the messages.
    await this.#file.change((file) => ({ ...file, messages: change(file.messages) }))
  }
}
