import { isRecord } from '@loomdesk/engine-shared/browser'
import { readStoredJson, writeStorage } from './storage.ts'
import { Store, storePerKey, useStore } from './store.ts'

const draftOf = storePerKey(() => new Store<unknown>(undefined))

const keptDraftOf = storePerKey((key) => {
  const storageKey = `loomdesk.draft.${key}`
  const store = new Store<unknown>(readStoredJson(storageKey))
  store.subscribe(() => {
    const value = store.getState()
    writeStorage(storageKey, value === undefined ? null : JSON.stringify(value))
  })
  return store
})

/**
 * State for what a person writes into a form or a dialog. It stays under its key while they look at something else, however
 * they have left: until `end`, which whoever saves it or gives it up calls. Before anything is written, it is `initial`.
 */
export function useDraft<Value>(
  key: string,
  initial: Value,
  {
    /** Is it there again after a restart? Then it must not be a secret. */
    isKept = false,
    /** Another version may have stored something else. */
    isUsable = (stored: unknown) => isLike(stored, initial),
  } = {},
): {
  value: Value
  /** What is written by now, for whoever has waited for something since the last drawing. */
  read(): Value
  write(value: Value): void
  end(): void
} {
  const store = isKept ? keptDraftOf(key) : draftOf(key)
  const written = useStore(store)
  const orInitial = (value: unknown) =>
    value === undefined || (isKept && !isUsable(value)) ? initial : (value as Value)
  return {
    value: orInitial(written),
    read: () => orInitial(store.getState()),
    write: store.set,
    end: () => store.set(undefined),
  }
}

/** Whether a value has all fields of the example, with values of the same kinds. The first item of a list speaks for all. */
export function isLike(value: unknown, example: unknown): boolean {
  if (Array.isArray(example)) {
    return Array.isArray(value) && (example.length === 0 || value.every((item) => isLike(item, example[0])))
  }
  if (!isRecord(example)) return typeof value === typeof example
  return isRecord(value) && Object.entries(example).every(([name, field]) => isLike(value[name], field))
}
