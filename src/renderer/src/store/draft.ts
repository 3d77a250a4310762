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
  /** Is it there again after a restart? Then it must not be a secret. */
  { isKept = false } = {},
): {
  value: Value
  /** What is written by now, for whoever has waited for something since the last drawing. */
  read(): Value
  write(value: Value): void
  end(): void
} {
  const store = isKept ? keptDraftOf(key) : draftOf(key)
  const written = useStore(store)
  // Another version may have stored something else.
  const orInitial = (value: unknown) =>
    value === undefined || (isKept && !isLike(value, initial)) ? initial : (value as Value)
  return {
    value: orInitial(written),
    read: () => orInitial(store.getState()),
    write: store.set,
    end: () => store.set(undefined),
  }
}

function isLike(value: unknown, initial: unknown): boolean {
  if (!isRecord(initial)) return typeof value === typeof initial
  return isRecord(value) && Object.keys(initial).every((name) => typeof value[name] === typeof initial[name])
}
