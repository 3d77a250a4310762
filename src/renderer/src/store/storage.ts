// What the browser keeps for the page. It is a convenience: a page that may not use it works without.

export function readStorage(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Undefined when there is nothing, or nothing that can be read. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(readStorage(key) ?? '') as unknown
  } catch {
    return undefined
  }
}

/** Null removes the entry. */
export function writeStorage(key: string, value: string | null): void {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
  } catch {
    // Full, or not allowed.
  }
}
