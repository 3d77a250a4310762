import type { EventEnvelope } from '@loomdesk/ipc'
import { onEvent, onReconnect } from '../ipc/index.ts'
import { joinStops } from './joinStops.ts'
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
  /** What has changed in each list since its latest reading began, and may be older in the answer. */
  readonly #changed = new Map<string, Item[]>()
  readonly #none: readonly Item[] = []

  constructor(source: Source<Item>) {
    this.#source = source
    this.store = new Store({}, () => {
      const stop = joinStops([
        onEvent((event) => {
          const item = source.pick(event)
          if (item) this.#update(item)
        }),
        onReconnect(() => {
          for (const sessionId of this.#asked) void this.#read(sessionId)
        }),
      ])
      return () => {
        stop()
        // Without listeners, cached lists would become stale.
        this.#asked.clear()
      }
    })
  }

  /** The items of a session. Empty until they have been read, which the first call begins. */
  of(sessionId: string): readonly Item[] {
    if (!this.#asked.has(sessionId)) {
      this.#asked.add(sessionId)
      void this.#read(sessionId)
    }
    return this.store.getState()[sessionId] ?? this.#none
  }

  async #read(sessionId: string): Promise<void> {
    const changed: Item[] = []
    this.#changed.set(sessionId, changed)
    try {
      const items = await this.#source.read(sessionId)
      if (this.#changed.get(sessionId) === changed) {
        this.#set(
          sessionId,
          changed.reduce((list, item) => this.#put(list, item), items),
        )
      }
    } catch {
      // The next call of `of` tries again.
      this.#asked.delete(sessionId)
    }
    if (this.#changed.get(sessionId) === changed) this.#changed.delete(sessionId)
  }

  #update(item: Item): void {
    const sessionId = this.#source.getSessionId(item)
    this.#changed.get(sessionId)?.push(item)
    const items = this.store.getState()[sessionId]
    if (items) this.#set(sessionId, this.#put(items, item))
  }

  #put(items: readonly Item[], item: Item): readonly Item[] {
    const { getId } = this.#source
    const isKnown = items.some((other) => getId(other) === getId(item))
    return isKnown ? items.map((other) => (getId(other) === getId(item) ? item : other)) : [item, ...items]
  }

  #set(sessionId: string, items: readonly Item[]): void {
    this.store.set({ ...this.store.getState(), [sessionId]: items })
  }
}

export function useSessionList<Item>(lists: SessionLists<Item>, sessionId: string): readonly Item[] {
  return useStore(lists.store, () => lists.of(sessionId))
}
