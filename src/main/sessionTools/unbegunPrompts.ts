import type { SessionMailbox } from '../mailbox/index.ts'
import type { ServiceBase } from '../service/index.ts'

interface Needs extends Pick<ServiceBase, 'log'> {
  mailbox: Pick<SessionMailbox, 'send'>
}

/**
 * Keeps what an agent has asked of a busy session that was stopped before it came to it. The agent believes it is being done,
 * so it waits in the mailbox of that session, where people see it and can let it begin after all.
 */
export class UnbegunPrompts {
  readonly #needs: Needs
  readonly #sending = new Set<Promise<void>>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  keep(message: Parameters<SessionMailbox['send']>[0]): void {
    const sending = this.#send(message).finally(() => this.#sending.delete(sending))
    this.#sending.add(sending)
  }

  /** Quitting stops all sessions. */
  async settle(): Promise<void> {
    await Promise.all(this.#sending)
  }

  async #send(message: Parameters<SessionMailbox['send']>[0]): Promise<void> {
    const { mailbox, log } = this.#needs
    try {
      await mailbox.send(message)
    } catch (error) {
      log.error({ err: error, sessionId: message.targetSessionId }, 'What an agent asked of a session is lost')
    }
  }
}
