import { isRecord } from '@loomdesk/engine-shared/browser'
import { onEvent } from '../../ipc/index.ts'
import { readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'

/** The files that a person has open for a session, by their paths in its folder. */
export interface OpenFiles {
  readonly paths: readonly string[]
  /** The one on screen. */
  readonly active?: string
}

/** The open files of a session. They are open again after a restart. */
export const openFilesOf = storePerKey((sessionId) => new Store(readOpenFiles(sessionId)))

/** Puts a file on screen, in a tab of its own. */
export function addOpenFile(sessionId: string, path: string): void {
  const { paths } = openFilesOf(sessionId).getState()
  change(sessionId, { paths: paths.includes(path) ? paths : [...paths, path], active: path })
}

/** Closes the tab of a file. If it was on screen, its neighbour takes its place. */
export function removeOpenFile(sessionId: string, path: string): void {
  const { paths, active } = openFilesOf(sessionId).getState()
  const index = paths.indexOf(path)
  if (index === -1) return
  const left = paths.toSpliced(index, 1)
  change(sessionId, { paths: left, active: active === path ? left[Math.min(index, left.length - 1)] : active })
}

/** Shows the list of all files in the place of the open one, whose tab stays. */
export function leaveOpenFile(sessionId: string): void {
  change(sessionId, { paths: openFilesOf(sessionId).getState().paths })
}

function change(sessionId: string, files: OpenFiles): void {
  openFilesOf(sessionId).set(files)
  writeStorage(storageKey(sessionId), files.paths.length > 0 ? JSON.stringify(files) : null)
}

function readOpenFiles(sessionId: string): OpenFiles {
  const stored = readStoredJson(storageKey(sessionId))
  if (!isRecord(stored) || !Array.isArray(stored.paths)) return { paths: [] }
  const paths = stored.paths.filter((path) => typeof path === 'string')
  return { paths, active: paths.find((path) => path === stored.active) }
}

const storageKey = (sessionId: string) => `loomdesk.open-files.${sessionId}`

/** The file that the person sees. */
export const shownFile = new Store<{ sessionId: string; path: string } | undefined>(undefined)

/** Saves what the person sees. Undefined while that cannot be changed. */
export const savingOfShown = new Store<(() => Promise<void>) | undefined>(undefined)

/** The files of the session stand in the window's left column. */
export const isTreeBeside = new Store(false)

onEvent(({ kind, sessionId, payload }) => {
  if (kind !== 'session-state' || payload.state !== 'closed') return
  change(sessionId, { paths: [] })
  void import('./fileDrafts.ts').then(({ deleteFileDraftsOf }) => deleteFileDraftsOf(sessionId)).catch(() => {})
})
