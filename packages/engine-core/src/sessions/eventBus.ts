import type { CoreSessionEvent } from '@loomdesk/engine-shared'

export type CoreSessionEventListener = (event: CoreSessionEvent) => void

export interface SubscribeOptions {
  /** Only the events of this session. */
  sessionId?: string
  /** Also each event of an agent once more, as text on the stream "agent". */
  agentChunks?: boolean
}

/**
 * Hands each event to the subscribers of its moment, in the order in which they came, before `emit` returns. A listener
 * that throws keeps the event from those after it, and its error reaches the emitter.
 */
export class RuntimeHostEventBus {
  #subscriptions: readonly Subscription[] = []

  /** Answers the function that ends it. */
  subscribe(listener: CoreSessionEventListener, { sessionId, agentChunks }: SubscribeOptions = {}): () => void {
    const subscription = { listener, sessionId: sessionId?.trim(), agentChunks }
    this.#subscriptions = [...this.#subscriptions, subscription]
    return () => {
      this.#subscriptions = this.#subscriptions.filter((other) => other !== subscription)
    }
  }

  emit(event: CoreSessionEvent): void {
    for (const { listener, sessionId, agentChunks } of this.#subscriptions) {
      if (sessionId && sessionId !== event.payload.sessionId.trim()) continue
      listener(event)
      if (agentChunks && event.type === 'agent_event') listener(toChunk(event))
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
  agentChunks: boolean | undefined
}

function toChunk({ payload }: Extract<CoreSessionEvent, { type: 'agent_event' }>): CoreSessionEvent {
  const { sessionId, event } = payload
  return { type: 'chunk', payload: { sessionId, stream: 'agent', chunk: JSON.stringify(event), ts: Date.now() } }
}
