import { isRecord } from '@loomdesk/engine-shared/browser'
import { readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'

/** The files that a person has open for a session, by their paths in its folder. */
export interface OpenFiles {
  readonly paths: readonly string[]
  /** The one on screen. */
  readonly active?: string
}

/** They are there again after a restart. */
export const openFilesOf = storePerKey<OpenFiles>((sessionId) => new Store(readOpenFiles(sessionId)))

/** Puts a file on screen, in a tab of its own. */
export function addOpenFile(sessionId: string, path: string): void {
  const { paths } = openFilesOf(sessionId).getState()
  change(sessionId, { paths: paths.includes(path) ? paths : [...paths, path], active: path })
}

/** Its neighbour takes its place. */
export function removeOpenFile(sessionId: string, path: string): void {
  const { paths, active } = openFilesOf(sessionId).getState()
  const index = paths.indexOf(path)
  if (index === -1) return
  const left = paths.toSpliced(index, 1)
  change(sessionId, { paths: left, active: active === path ? left[Math.min(index, left.length - 1)] : active })
}

function change(sessionId: string, files: OpenFiles): void {
  openFilesOf(sessionId).set(files)
  writeStorage(storageKey(sessionId), files.paths.length > 0 ? JSON.stringify(files) : null)
}

function readOpenFiles(sessionId: string): OpenFiles {
  const stored = readStoredJson(storageKey(sessionId))
  if (!isRecord(stored) || !Array.isArray(stored.paths)) return { paths: [] }
  const paths = stored.paths.filter((path) => typeof path === 'string')
  return { paths, active: paths.find((path) => path === stored.active) ?? paths[0] }
}

const storageKey = (sessionId: string) => `loomdesk.open-files.${sessionId}`
