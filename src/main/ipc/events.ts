import type { EventEnvelope } from '@loomdesk/ipc'

export interface Events {
  /** Numbers the event and gives it to every interface, and to the services that follow events. It never throws. */
  broadcast(event: EventEnvelope): void
  /**
   * Counts the events, which is also the number of the last one. A caller that reads a state with it knows which events
   * that state holds already.
   */
  countEvents(): number
  /** Follows all events. Answers a function that ends it. */
  onEvent(listener: (event: EventEnvelope) => void): () => void
}

export function createEvents({ log }: { log: { warn(context: object, message: string): void } }): Events {
  const listeners = new Set<(event: EventEnvelope) => void>()
  let count = 0
  const undelivered: EventEnvelope[] = []

  function deliver(event: EventEnvelope): void {
    for (const listener of listeners) {
      try {
        listener(event)
      } catch (error) {
        log.warn({ err: error, kind: event.kind }, 'broadcast event sink failed')
      }
    }
  }

  return {
    broadcast(event) {
      undelivered.push({ ...event, eventNumber: ++count })
      // Sent by a listener in answer to another event, which all have to get first.
      if (undelivered.length > 1) return
      while (undelivered[0]) {
        deliver(undelivered[0])
        undelivered.shift()
      }
    },
    countEvents: () => count,
    onEvent(listener) {
      // Two calls are two subscriptions, also of one function.
      const own = (event: EventEnvelope) => listener(event)
      listeners.add(own)
      return () => void listeners.delete(own)
    },
  }
}
