import { isPicture, type PendingPrompt } from '@loomdesk/engine-shared'
import { localizedError, type ChannelAnswer, type ChannelRequest } from '@loomdesk/ipc'
import type { QueuedPrompt } from '@loomdesk/ipc/areas/session'
import type { SessionAccess } from './access/sessionAccess.ts'
import type { SessionEngines } from './sessionEngines.ts'
import type { SessionServices } from './sessionServices.ts'
import type { SessionStore } from './sessionStore.ts'
import type { WaitingMessages } from './waitingMessages.ts'

interface Needs extends Pick<SessionServices, 'engine'> {
  store: SessionStore
  access: SessionAccess
  engines: SessionEngines
  waiting: WaitingMessages
}

type PromptReference = ChannelRequest<'session:queueSteer'>

/** The messages that wait for their turns. Each operation answers the queue after it. */
export class PromptQueue {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  updatePendingPrompt(reference: PromptReference, prompt: string): Promise<QueuedPrompt[]> {
    return this.#edit(reference.sessionId, () => {
      this.#requireUnchangedPendingPrompt(reference)
      this.#prompts.update({ ...reference, prompt })
    })
  }

  /** A message that no longer waits is no error: the agent was faster. */
  async deletePendingPrompt(reference: PromptReference): Promise<ChannelAnswer<'session:queueDelete'>> {
    let removed: ChannelAnswer<'session:queueDelete'>['removed'] = null
    const queue = await this.#edit(reference.sessionId, () => {
      const found = this.#find(reference)
      if (!found) return
      this.#requireUnchangedPendingPrompt(reference)
      this.#prompts.delete(reference)
      const { id, prompt, images, attachments = [] } = found
      // The pictures among them are in the images.
      const files = attachments.filter((attachment) => !isPicture(attachment))
      removed = { id, prompt, ...(images && { images }), ...(files.length > 0 && { attachments: files }) }
    })
    return { queue, removed }
  }

  /** Gives the message to the agent at its next step. */
  steerPendingPrompt(reference: PromptReference): Promise<QueuedPrompt[]> {
    return this.#edit(reference.sessionId, () => {
      this.#requireUnchangedPendingPrompt(reference)
      if (this.#prompts.steer(reference).updated) return
      const message = `Queued prompt ${reference.promptId} is no longer available to inject.`
      throw localizedError(message, 'sessionRefusal.promptGone')
    })
  }

  /** Changes nothing when the queue is no longer the expected one. */
  reorderPendingPrompts(
    sessionId: string,
    expectedOrder: readonly string[],
    orderedIds: readonly string[],
  ): Promise<QueuedPrompt[]> {
    return this.#edit(sessionId, () => void this.#prompts.reorder({ sessionId, expectedOrder, orderedIds }))
  }

  get #prompts() {
    return this.#needs.engine.engine.pendingPrompts
  }

  #edit(sessionId: string, edit: () => void): Promise<QueuedPrompt[]> {
    const { access, engines, store, waiting } = this.#needs
    const work = async () => {
      store.requireRecord(sessionId)
      await waiting.restore(sessionId)
      edit()
      if (!engines.isStarted(sessionId)) waiting.store(sessionId)
      return listQueue(this.#needs, sessionId)
    }
    // Other processes may want to edit what waits in a session at rest as well.
    return engines.isStarted(sessionId) ? access.read(sessionId, work) : access.change(sessionId, work)
  }

  #find({ sessionId, promptId }: PromptReference): PendingPrompt | undefined {
    return this.#prompts.list({ sessionId }).find(({ id }) => id === promptId)
  }

  /** Two devices may edit the same message: the second one sees that it was too late. */
  #requireUnchangedPendingPrompt(reference: PromptReference): void {
    const { promptId, expectedPrompt } = reference
    if (expectedPrompt === undefined || this.#find(reference)?.prompt === expectedPrompt) return
    const message = `QUEUE_CONFLICT: queued prompt ${promptId} changed on another device`
    throw localizedError(message, 'sessionRefusal.promptChanged')
  }
}

export function listQueue({ engine }: Pick<SessionServices, 'engine'>, sessionId: string): QueuedPrompt[] {
  const prompts = engine.engine.pendingPrompts.list({ sessionId })
  return prompts.map(({ id, prompt, delivery }) => (delivery === 'steer' ? { id, prompt, delivery } : { id, prompt }))
}
