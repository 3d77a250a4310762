import { isRecord } from '@loomdesk/engine-shared/browser'
import { readStoredJson, Store, useStore, writeStorage } from '../../store/index.ts'
import { NEW_SESSION_DRAFT, updateDraft } from '../sessions/sessionDrafts.ts'

/** What was chosen for a session that does not exist yet. */
interface NewSessionDraft {
  /** Empty as long as nobody chose one. */
  projectPath: string
  /** Whether it works in a copy of the folder. This choice stays for the sessions after it. */
  worktree: boolean
  /** Where the copy begins. Empty for what the folder has checked out. */
  baseBranch: string
}

const PLACE = ['projectPath', 'worktree', 'baseBranch'] as const

const storageKey = 'loomdesk.new-session'
const store = new Store(load())

/** The page's draft of a new session. It survives a reload, until a session is started from it. */
export const newSessionDraft = {
  set(patch: Partial<NewSessionDraft>): void {
    const before = store.getState()
    const draft = { ...before, ...patch }
    // Another folder has other branches.
    if (draft.projectPath !== before.projectPath) draft.baseBranch = ''
    // What was refused in one place may be possible in the other.
    const isElsewhere = PLACE.some((field) => draft[field] !== before[field])
    if (isElsewhere) updateDraft(NEW_SESSION_DRAFT, { notSent: null })
    writeStorage(storageKey, JSON.stringify(draft))
    store.set(draft)
  },
  clear: (): void => newSessionDraft.set({ projectPath: '', baseBranch: '' }),
}

export const useNewSessionDraft = (): NewSessionDraft => useStore(store)

function load(): NewSessionDraft {
  const stored = readStoredJson(storageKey)
  const { projectPath, worktree, baseBranch } = isRecord(stored) ? stored : {}
  return {
    projectPath: typeof projectPath === 'string' ? projectPath : '',
    worktree: worktree !== false,
    baseBranch: typeof baseBranch === 'string' ? baseBranch : '',
  }
}
