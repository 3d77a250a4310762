// The page's address says which session is selected. So it is still there when the page or its window comes back.

const name = '#session='

export function readSelectionFromAddress(): string | null {
  const { hash } = location
  return hash.startsWith(name) ? hash.slice(name.length) : null
}

export function writeSelectionToAddress(sessionId: string | null): void {
  if (sessionId === readSelectionFromAddress()) return
  history.replaceState(null, '', sessionId === null ? location.pathname : name + sessionId)
}
