import type { CoreSessionEvent } from '@loomdesk/engine-shared'

export type CoreSessionEventListener = (event: CoreSessionEvent) => void

export interface SubscribeOptions {
  /** Only the events of this session. */
  sessionId?: string
  /** Also each event of an agent once more, as text on the stream "agent". */
  agentChunks?: boolean
  /** Also the whole session after each turn, as a "session_snapshot". */
  snapshots?: boolean
}

/**
 * Hands each event to the subscribers of its moment, in the order in which they came, before `emit` returns. A listener
 * that throws keeps the event from those after it, and its error reaches the emitter.
 */
export class RuntimeHostEventBus {
  #subscriptions: readonly Subscription[] = []

  /** Answers the function that ends it. */
  subscribe(listener: CoreSessionEventListener, { sessionId, ...more }: SubscribeOptions = {}): () => void {
    const subscription = { listener, sessionId: sessionId?.trim(), ...more }
    this.#subscriptions = [...this.#subscriptions, subscription]
    return () => {
      this.#subscriptions = this.#subscriptions.filter((other) => other !== subscription)
    }
  }

  emit(event: CoreSessionEvent): void {
    for (const subscription of this.#subscriptions) {
      const { listener, agentChunks, snapshots } = subscription
      if (!isAbout(subscription, event.payload.sessionId)) continue
      if (event.type === 'session_snapshot' && !snapshots) continue
      listener(event)
      if (agentChunks && event.type === 'agent_event') listener(toChunk(event))
    }
  }

  /** Whether anybody asks for the snapshots of a session. */
  wantsSnapshots(sessionId: string): boolean {
    return this.#subscriptions.some((subscription) => subscription.snapshots && isAbout(subscription, sessionId))
  }

  get size(): number {
    return this.#subscriptions.length
  }
}

interface Subscription extends SubscribeOptions {
  listener: CoreSessionEventListener
  /** Empty as well as absent: of all sessions. */
  sessionId: string | undefined
}

function isAbout({ sessionId }: Subscription, other: string): boolean {
  return !sessionId || sessionId === other.trim()
}

function toChunk({ payload }: Extract<CoreSessionEvent, { type: 'agent_event' }>): CoreSessionEvent {
  const { sessionId, event } = payload
  return { type: 'chunk', payload: { sessionId, stream: 'agent', chunk: JSON.stringify(event), ts: Date.now() } }
}
