/** Sessions whose draft is to be sent without another press of Enter. */
const requested = new Set<string>()
const listeners = new Set<() => void>()

/** Has the composer of the session send what is in it, as soon as it is on the page. */
export function requestSend(sessionId: string): void {
  requested.add(sessionId)
  for (const listener of listeners) listener()
}

/** Answers a function that ends it. Each request is taken once. */
export function onSendRequest(sessionId: string, send: () => void): () => void {
  const take = () => {
    if (requested.delete(sessionId)) send()
  }
  listeners.add(take)
  take()
  return () => void listeners.delete(take)
}
