import type { EventEnvelope } from '@loomdesk/ipc'
import { onEvent, onReconnect } from '../ipc/index.ts'
import { Store, useStore } from './store.ts'

interface Source<Item> {
  read(sessionId: string): Promise<readonly Item[]>
  /** The item that an event brings in its newest state. */
  pick(event: EventEnvelope): Item | undefined
  getId(item: Item): string
  getSessionId(item: Item): string
}

/** What belongs to the sessions that somebody has asked about, newest first. */
export class SessionLists<Item> {
  readonly store: Store<Readonly<Record<string, readonly Item[]>>>
  readonly #source: Source<Item>
  readonly #asked = new Set<string>()
  readonly #none: readonly Item[] = []

  constructor(source: Source<Item>) {
    this.#source = source
    this.store = new Store({}, () => {
      const stops = [
        onEvent((event) => {
          const item = source.pick(event)
          if (item) this.#update(item)
        }),
        onReconnect(() => {
          for (const sessionId of this.#asked) void this.#read(sessionId)
        }),
      ]
      return () => {
        for (const stop of stops) stop()
        // Nobody hears of changes from now on.
        this.#asked.clear()
      }
    })
  }

  /** None until they have been read, which the first call begins. */
  of(sessionId: string): readonly Item[] {
    if (!this.#asked.has(sessionId)) {
      this.#asked.add(sessionId)
      void this.#read(sessionId)
    }
    return this.store.getState()[sessionId] ?? this.#none
  }

  async #read(sessionId: string): Promise<void> {
    try {
      this.#set(sessionId, await this.#source.read(sessionId))
    } catch {
      // The next one who asks tries again.
      this.#asked.delete(sessionId)
    }
  }

  #update(item: Item): void {
    const { getId, getSessionId } = this.#source
    const sessionId = getSessionId(item)
    const items = this.store.getState()[sessionId]
    if (!items) return
    const isKnown = items.some((other) => getId(other) === getId(item))
    const updated = isKnown ? items.map((other) => (getId(other) === getId(item) ? item : other)) : [item, ...items]
    this.#set(sessionId, updated)
  }

  #set(sessionId: string, items: readonly Item[]): void {
    this.store.set({ ...this.store.getState(), [sessionId]: items })
  }
}

export function useSessionList<Item>(lists: SessionLists<Item>, sessionId: string): readonly Item[] {
  return useStore(lists.store, () => lists.of(sessionId))
}
