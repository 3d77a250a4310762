import type { EventEnvelope } from '@loomdesk/ipc'

/** Carries requests to the main process and events back. */
export interface Transport {
  invoke(channel: string, input?: unknown): Promise<unknown>
  /** Answers a function that ends the subscription, as the next one does. */
  onEvent(listener: (event: EventEnvelope) => void): () => void
  /** Called when events may have been missed and everything on screen has to be read again. */
  onReconnect(listener: () => void): () => void
}

let transport: Transport | undefined

/** One for the life of the page. */
export function resolveTransport(): Transport {
  return (transport ??= chooseTransport())
}

function chooseTransport(): Transport {
  const bridge = window.loomDesk
  if (!bridge) {
    throw new Error(
      'This page has found neither the preload bridge of the application nor remote connection data. Open it as "?host=<host>&port=<port>" with the token in the fragment "#t=<token>", or with the connection stored under "loomdesk.remote".',
    )
  }
  return {
    invoke: (channel, input) => bridge.invoke(channel, input),
    onEvent: (listener) => bridge.onEvent(listener),
    // The window's link to the main process does not drop.
    onReconnect: () => () => {},
  }
}
