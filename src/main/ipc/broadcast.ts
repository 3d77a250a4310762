import type { EventEnvelope } from '@loomdesk/ipc'
import { logger } from '../platform/index.ts'

type EventSink = (event: EventEnvelope) => void

const sinks = new Set<EventSink>()

/** Gives the event to every user interface, and to whoever else listens. It never throws. */
export function broadcastEvent(event: EventEnvelope): void {
  for (const sink of sinks) {
    try {
      sink(event)
    } catch (error) {
      logger.warn({ err: error }, 'broadcast event sink failed')
    }
  }
}

/** Answers a function that ends the subscription. */
export function addEventSink(sink: EventSink): () => void {
  sinks.add(sink)
  return () => void sinks.delete(sink)
}
