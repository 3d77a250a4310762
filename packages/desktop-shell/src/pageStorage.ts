import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceText } from './replaceText.ts'

/** What the page has last done with an entry of its local storage. */
export interface StoredChange {
  /** Null when it was removed. */
  value: string | null
  /** Counts the changes. The local storage holds the number of the last one that it has. */
  revision: number
  at: number
}

/** After how long the browser has surely saved a change. */
const SAVED_AFTER_MS = 60 * 60 * 1000

/**
 * The browser saves what the page stores up to a minute late, and on a busy machine it may end without having done so. This
 * file has each change at once, and the next page gets what is missing.
 */
export class PageStorage {
  readonly #file: string
  readonly #changes: Map<string, StoredChange>

  constructor(file: string) {
    this.#file = file
    this.#changes = new Map(Object.entries(readChanges(file)))
    const last = Math.max(...[...this.#changes.values()].map(({ at }) => at))
    for (const [key, { at }] of this.#changes) if (at < last - SAVED_AFTER_MS) this.#changes.delete(key)
  }

  get changes(): Record<string, StoredChange> {
    return Object.fromEntries(this.#changes)
  }

  keep(entries: readonly (readonly [key: string, value: string | null])[], revision: number): void {
    for (const [key, value] of entries) this.#changes.set(key, { value, revision, at: Date.now() })
    try {
      mkdirSync(dirname(this.#file), { recursive: true, mode: 0o700 })
      replaceText(this.#file, JSON.stringify(this.changes), 0o600)
    } catch {
      // On a full disk, the browser has it for now.
    }
  }
}

function readChanges(file: string): Record<string, StoredChange> {
  try {
    const changes = JSON.parse(readFileSync(file, 'utf8')) as Record<string, StoredChange | null> | null
    const isWhole = (entry: [string, StoredChange | null]): entry is [string, StoredChange] =>
      typeof entry[1]?.at === 'number'
    return Object.fromEntries(Object.entries(changes ?? {}).filter(isWhole))
  } catch {
    return {}
  }
}
