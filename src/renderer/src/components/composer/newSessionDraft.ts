import { isRecord } from '@loomdesk/engine-shared/browser'
import { useSyncExternalStore } from 'react'
import { readStoredJson, writeStorage } from '../../store/index.ts'

/** What was chosen for a session that does not exist yet. */
interface NewSessionDraft {
  /** Empty as long as nobody chose one. */
  projectPath: string
}

const storageKey = 'loomdesk.new-session'
const listeners = new Set<() => void>()
let draft: NewSessionDraft | undefined

/** One for the page. It survives a reload, until a session is started from it. */
export const newSessionDraft = {
  get: (): NewSessionDraft => (draft ??= load()),
  set(patch: Partial<NewSessionDraft>): void {
    draft = { ...newSessionDraft.get(), ...patch }
    writeStorage(storageKey, JSON.stringify(draft))
    for (const listener of listeners) listener()
  },
  clear: (): void => newSessionDraft.set({ projectPath: '' }),
}

export function useNewSessionDraft() {
  return { ...useSyncExternalStore(subscribe, newSessionDraft.get), ...newSessionDraft }
}

function load(): NewSessionDraft {
  const stored = readStoredJson(storageKey)
  return { projectPath: isRecord(stored) && typeof stored.projectPath === 'string' ? stored.projectPath : '' }
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
