import type { EventEnvelope } from '@loomdesk/ipc'

export interface Events {
  /** Gives the event to every interface, and to the services that follow events. It never throws. */
  broadcast(event: EventEnvelope): void
  /** Follows all events. Answers a function that ends it. */
  onEvent(listener: (event: EventEnvelope) => void): () => void
}

export function createEvents({ log }: { log: { warn(context: object, message: string): void } }): Events {
  const listeners = new Set<(event: EventEnvelope) => void>()
  return {
    broadcast(event) {
      for (const listener of listeners) {
        try {
          listener(event)
        } catch (error) {
          log.warn({ err: error, kind: event.kind }, 'broadcast event sink failed')
        }
      }
    },
    onEvent(listener) {
      // Two calls are two subscriptions, also of one function.
      const own = (event: EventEnvelope) => listener(event)
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}
