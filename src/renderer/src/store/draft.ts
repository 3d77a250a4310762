import { Store, storePerKey, useStore } from './store.ts'

const draftOf = storePerKey(() => new Store<unknown>(undefined))

/**
 * State for what a person writes into a form or a dialog. It stays under its key while they look at something else, however
 * they have left: until `end`, which whoever saves it or gives it up calls. Before anything is written, it is `initial`.
 */
export function useDraft<Value>(
  key: string,
  initial: Value,
): {
  value: Value
  /** What is written by now, for whoever has waited for something since the last drawing. */
  read(): Value
  write(value: Value): void
  end(): void
} {
  const store = draftOf(key)
  const written = useStore<unknown, Value | undefined>(store)
  return {
    value: written ?? initial,
    read: () => (store.getState() as Value | undefined) ?? initial,
    write: store.set,
    end: () => store.set(undefined),
  }
}
