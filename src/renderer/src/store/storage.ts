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

/** Null removes the entry. Where there is no room, earlier prompts are given up for what cannot be had again. */
export function writeStorage(key: string, value: string | null): void {
  try {
    if (value === null) remove(key)
    else store(key, value)
  } catch {
    // Not allowed.
  }
}

export const PROMPT_HISTORY_KEY = 'loomdesk.prompt-history.'

function store(key: string, value: string): void {
  if (tryToStore(key, value) || key.startsWith(PROMPT_HISTORY_KEY)) return
  while (dropLongestHistory()) if (tryToStore(key, value)) return
}

function tryToStore(key: string, value: string): boolean {
  try {
    localStorage.setItem(key, value)
    window.loomDesk?.keepStored(key)
    return true
  } catch {
    return false
  }
}

/** Answers whether there was one. */
function dropLongestHistory(): boolean {
  const [longest] = Object.entries(localStorage)
    .filter(([key]) => key.startsWith(PROMPT_HISTORY_KEY))
    .toSorted(([, a], [, b]) => b.length - a.length)
  if (longest) remove(longest[0])
  return longest !== undefined
}

function remove(key: string): void {
  localStorage.removeItem(key)
  window.loomDesk?.keepStored(key)
}
