/*
 * Keeps the messages of all sessions in one file, as a single list in the order of sending.
 * Reading filters that list by the receiving session. Sending and marking as read go through one
 * private step, which changes the file first and then tells the listeners which mailbox to look at
 * again. Read messages are thinned out as further ones are marked, while queued ones stay until
 * they are read or their receiver is deleted.
 */
import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { SessionMessage } from '@loomdesk/ipc/areas/mailbox'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'

/**
 * Loose, so that fields this schema does not know survive when the file is read and written again.
 */
const Message = z.looseObject({
  id: z.string(),
  sourceSessionId: z.string(),
  targetSessionId: z.string(),
  correlationId: z.string().optional(),
  text: z.string(),
  status: z.enum(['queued', 'read']),
  createdAt: z.number(),
})

type StoredMessage = z.infer<typeof Message>

const MailboxFile = z.looseObject({ messages: z.array(Message) })

/**
 * A session may send this many messages within the span below, counted over all its receivers
 * together.
 */
const MAX_BURST = 60
const BURST_MS = 60_000
/** How many read messages are kept for each session. */
const KEPT_READ = 200

/** What sessions have sent to each other, in `session-mailbox.json`. */
export class SessionMailbox {
  readonly #file: StoredFile<z.infer<typeof MailboxFile>>
  readonly #needs: Pick<ServiceBase, 'broadcast' | 'now'>

  constructor({ broadcast, dataDir, log, now }: Pick<ServiceBase, 'broadcast' | 'dataDir' | 'log' | 'now'>) {
    this.#needs = { broadcast, now }
    this.#file = new StoredFile(join(dataDir, 'session-mailbox.json'), {
      schema: MailboxFile,
      empty: { messages: [] },
      onDamage: (damage) => log.error(damage, 'What sessions have sent to each other is damaged'),
    })
  }

  /** Stores the message before it resolves. A repeated correlation id sends nothing, and answers the first message. */
  async send(
    message: Pick<SessionMessage, 'correlationId' | 'sourceSessionId' | 'targetSessionId' | 'text'>,
  ): Promise<SessionMessage> {
    const { sourceSessionId, targetSessionId, correlationId } = message
    if (sourceSessionId === targetSessionId) throw new Error('A session cannot send a message to itself.')
    const now = this.#needs.now()
    // Replaced below by the first message if this one turns out to be a repeat.
    let sent: StoredMessage = { ...message, id: crypto.randomUUID(), status: 'queued', createdAt: now }
    // The checks run inside the change, on the same list that the message is added to, and not on
    // one read earlier.
    await this.#change(targetSessionId, (messages) => {
      const own = messages.filter((known) => known.sourceSessionId === sourceSessionId)
      // An absent correlation id matches nothing, or two plain messages would pass for a repeat.
      // This comes before the rate limit, so that a repeat is still answered when the limit is
      // reached.
      const first = own.find(
        (known) => correlationId && known.correlationId === correlationId && known.targetSessionId === targetSessionId,
      )
      if (first) {
        sent = first
        return messages
      }
      // A message that is exactly 60,000 ms old no longer counts. Throwing here leaves the list as
      // it was.
      if (own.filter(({ createdAt }) => createdAt > now - BURST_MS).length >= MAX_BURST) {
        throw localizedError('The session has reached the rate limit for messages. Wait a minute.', 'mailbox.rateLimit')
      }
      return [...messages, sent]
    })
    return sent
  }

  /** What has come for a session, oldest first. */
  list(sessionId: string, includeRead = false): SessionMessage[] {
    const own = this.#file.read().messages.filter(({ targetSessionId }) => targetSessionId === sessionId)
    return includeRead ? own : own.filter(({ status }) => status === 'queued')
  }

  /** Answers the message, unless the session has none with the id. */
  async markRead(messageId: string, sessionId: string): Promise<SessionMessage | undefined> {
    await this.#change(sessionId, (messages) => {
      const marked = messages.map((message) =>
        message.id === messageId && message.targetSessionId === sessionId
          ? { ...message, status: 'read' as const }
          : message,
      )
      const read = marked.filter(({ status, targetSessionId }) => status === 'read' && targetSessionId === sessionId)
      // The oldest read messages beyond the limit: of 203 the first three, of 200 or fewer none.
      // They are compared as objects, so this must use the entries of `marked` and not those of
      // `messages`.
      const old = new Set(read.slice(0, -KEPT_READ))
      return marked.filter((message) => !old.has(message))
    })
    return this.list(sessionId, true).find(({ id }) => id === messageId)
  }

  /** Deletes the messages to a session that was deleted. */
  async removeSession(sessionId: string): Promise<void> {
    // What the deleted session has sent to others stays with its receivers. Nobody is told of the
    // change.
    await this.#file.change((file) => ({
      ...file,
      messages: file.messages.filter(({ targetSessionId }) => targetSessionId !== sessionId),
    }))
  }

  /**
   * The session named here is the one whose mailbox is announced as changed. A change that throws
   * announces nothing.
   */
  async #change(sessionId: string, change: (messages: StoredMessage[]) => StoredMessage[]): Promise<void> {
    await this.#file.change((file) => ({ ...file, messages: change(file.messages) }))
    this.#needs.broadcast({ kind: 'mailbox-changed', sessionId, payload: {} })
  }
}
