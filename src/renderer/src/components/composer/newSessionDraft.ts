import { isRecord } from '@loomdesk/engine-shared/browser'
import { readStoredJson, Store, useStore, writeStorage } from '../../store/index.ts'

/** What was chosen for a session that does not exist yet. */
interface NewSessionDraft {
  /** Empty as long as nobody chose one. */
  projectPath: string
}

const storageKey = 'loomdesk.new-session'
const store = new Store(load())

/** One for the page. It survives a reload, until a session is started from it. */
export const newSessionDraft = {
  set(patch: Partial<NewSessionDraft>): void {
    const draft = { ...store.getState(), ...patch }
    writeStorage(storageKey, JSON.stringify(draft))
    store.set(draft)
  },
  clear: (): void => newSessionDraft.set({ projectPath: '' }),
}

export const useNewSessionDraft = (): NewSessionDraft => useStore(store)

function load(): NewSessionDraft {
  const stored = readStoredJson(storageKey)
  return { projectPath: isRecord(stored) && typeof stored.projectPath === 'string' ? stored.projectPath : '' }
}
