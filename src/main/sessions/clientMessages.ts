import { createHash } from 'node:crypto'
import type { SentAttachment } from '@loomdesk/ipc/areas/attachment'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'

const LEDGER_LENGTH = 256

interface Needs extends Pick<SessionServices, 'log'> {
  store: SessionStore
}

export interface ClientMessage {
  sessionId: string
  text: string
  images?: readonly string[]
  attachments?: readonly SentAttachment[]
  /** The id that the client has given. Without one, each message counts as new. */
  clientMessageId?: string
}

/** Sees to it that a message which an interface sends again, after a lost connection or a restart, is delivered once. */
export class ClientMessages {
  readonly #needs: Needs
  readonly #clientMessageSends = new Map<string, { content: string; delivery: Promise<void> }>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async deliverOnce(message: ClientMessage, deliver: () => Promise<void>): Promise<void> {
    const { sessionId, clientMessageId } = message
    if (clientMessageId === undefined) return deliver()
    const content = contentOf(message)
    const key = `${sessionId} ${clientMessageId}`
    const known = this.#clientMessageSends.get(key)
    const delivered = known?.content ?? this.#readLedger(sessionId).get(clientMessageId)
    if (delivered === undefined) {
      const delivery = deliver().then(() => this.#remember(sessionId, clientMessageId, content))
      this.#clientMessageSends.set(key, { content, delivery })
      return delivery.finally(() => this.#clientMessageSends.delete(key))
    }
    if (delivered !== content) {
      throw new Error(`The client message id "${clientMessageId}" was already used with different content.`)
    }
    return known?.delivery
  }

  #readLedger(sessionId: string): Map<string, string> {
    return new Map(Object.entries(this.#needs.store.requireRecord(sessionId).clientMessageLedger ?? {}))
  }

  #remember(sessionId: string, clientMessageId: string, content: string): void {
    const { store, log } = this.#needs
    try {
      store.update(sessionId, ({ clientMessageLedger = {} }) => {
        const entries = [...Object.entries(clientMessageLedger), [clientMessageId, content]]
        return { clientMessageLedger: Object.fromEntries(entries.slice(-LEDGER_LENGTH)) }
      })
    } catch (error) {
      // The agent has the message. Whoever heard of a failure would send it again.
      log.error({ err: error, sessionId }, 'The delivery of a message could not be recorded')
    }
  }
}

/** Tells messages apart without keeping them: they may hold images and secrets. */
function contentOf({ text, images = [], attachments = [] }: ClientMessage): string {
  const content = attachments.length > 0 ? { text, images, attachments } : { text, images }
  return createHash('sha256').update(JSON.stringify(content)).digest('hex')
}
