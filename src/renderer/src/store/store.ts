import { useSyncExternalStore } from 'react'

/** A value that components show. It is replaced, never mutated, and listeners are told when it is another one. */
export class Store<State> {
  #state: State
  readonly #follow: () => () => void
  #stopFollowing = () => {}
  readonly #listeners = new Set<() => void>()

  /** `follow` runs when the first listener comes, and what it answers when the last one has gone. */
  constructor(state: State, follow = () => () => {}) {
    this.#state = state
    this.#follow = follow
  }

  readonly getState = (): State => this.#state

  /** `schedule` chooses when the listeners are told, so that many changes can share one picture. */
  readonly set = (state: State, schedule = (tell: () => void) => tell()): void => {
    if (Object.is(state, this.#state)) return
    this.#state = state
    schedule(this.#tell)
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    if (this.#listeners.size === 1) this.#stopFollowing = this.#follow()
    return () => {
      if (this.#listeners.delete(listener) && this.#listeners.size === 0) this.#stopFollowing()
    }
  }

  readonly #tell = (): void => {
    for (const listener of this.#listeners) listener()
  }
}

/** Draws the component again when what `select` picks is another one, so that has to keep its identity while it is the same. */
export function useStore<State, Part = State>(
  { subscribe, getState }: Pick<Store<State>, 'subscribe' | 'getState'>,
  select: (state: State) => Part = (state) => state as unknown as Part,
): Part {
  return useSyncExternalStore(subscribe, () => select(getState()))
}

/**
 * Answers the store of a key, which `create` makes when it is first asked for. Of those that hold much and can be filled
 * again, `kept` says how many stay: the ones that were asked for last.
 */
export function storePerKey<Kept extends Pick<Store<unknown>, 'subscribe'>>(
  create: (key: string) => Kept,
  kept = Infinity,
): (key: string) => Kept {
  const stores = new Map<string, Kept>()
  return (key) => {
    const store = stores.get(key) ?? create(key)
    stores.delete(key)
    stores.set(key, store)
    if (stores.size > kept) stores.delete(stores.keys().next().value!)
    return store
  }
}
