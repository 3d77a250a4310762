import type { CoreSessionEvent } from '@loomdesk/engine-shared'

export type CoreSessionEventListener = (event: CoreSessionEvent) => void

/**
 * Hands each event to the subscribers of its moment, in the order in which they came, before `emit` returns. A listener
 * that throws keeps the event from those after it, and its error reaches the emitter.
 */
export class RuntimeHostEventBus {
  #subscriptions: readonly Subscription[] = []

  /** With a session id, the listener gets the events of that session only. Answers the function that ends it. */
  subscribe(listener: CoreSessionEventListener, options: { sessionId?: string } = {}): () => void {
    const subscription = { listener, sessionId: options.sessionId?.trim() }
    this.#subscriptions = [...this.#subscriptions, subscription]
    return () => {
      this.#subscriptions = this.#subscriptions.filter((other) => other !== subscription)
    }
  }

  emit(event: CoreSessionEvent): void {
    for (const { listener, sessionId } of this.#subscriptions) {
      if (!sessionId || sessionId === event.payload.sessionId.trim()) listener(event)
    }
  }

  get size(): number {
    return this.#subscriptions.length
  }
}

interface Subscription {
  listener: CoreSessionEventListener
  /** Empty as well as absent: of all sessions. */
  sessionId: string | undefined
}
