import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import type { BranchLine, BranchPlace, Workbench } from '../../contributions/index.ts'
import { readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'
import { folderList, samePath } from '../folders/index.ts'
import { documentActions } from './documentActions.ts'
import { type DocumentRow, libraryTreeOf, listDocumentRows } from './libraryTree.ts'

/** A line of the sidebar: a library, a document or folder in it, or why it cannot be read. */
export interface DocumentBranchLine extends BranchLine {
  library: DocumentLibrary
  row?: DocumentRow
  error?: string
}

/** The libraries whose documents the sidebar shows, by their names as text. They are the same after a restart. */
const openLibraries = new Store<readonly string[]>(readOpenLibraries())

/** The lines of a folder's documents. They are read once the person has opened them. */
const branchOf = storePerKey((key) => {
  const library = JSON.parse(key) as DocumentLibrary
  const tree = libraryTreeOf(library)
  const top = `documents:${key}`
  const store = new Store<readonly DocumentBranchLine[]>([], () => {
    let stopTree: (() => void) | undefined
    const update = () => {
      const isOpen = openLibraries.getState().includes(key)
      if (!isOpen) stopTree?.()
      stopTree = isOpen ? (stopTree ?? tree.subscribe(update)) : undefined
      store.set(hasDocuments(library.folderPath) ? listLines(isOpen) : [])
    }
    const stops = [openLibraries.subscribe(update), folderList.subscribe(update)]
    update()
    return () => {
      for (const stop of stops) stop()
      stopTree?.()
    }
  })

  function listLines(isOpen: boolean): DocumentBranchLine[] {
    const { error } = tree.getState()
    const header = { key: top, library, isOpen, toggle: () => toggleLibrary(key) }
    if (!isOpen) return [header]
    if (error !== null) return [header, { key: `${top}!`, parentKey: top, library, error }]
    return [
      header,
      ...listDocumentRows(tree.getState()).map((row): DocumentBranchLine => {
        const { key: path, parentKey: folder, isOpen, entry } = row
        return {
          key: `${top}/${path}`,
          parentKey: folder === undefined ? top : `${top}/${folder}`,
          library,
          row,
          ...(isOpen !== undefined && { isOpen, toggle: () => tree.toggle(path) }),
          rename: (workbench: Workbench) => void documentActions(workbench, library).rename(entry),
        }
      }),
    ]
  }
  return store
})

export const documentBranch = ({ folder, projectId }: BranchPlace) =>
  branchOf(JSON.stringify(folder === undefined ? { projectFilesId: projectId } : { folderPath: folder }))

/** Whether there are some where those of the folder belong. */
export function hasDocuments(folder: string | undefined): boolean {
  const { value: folders = [] } = folderList.getState()
  return folder !== undefined && folders.some(({ path, hasDocuments }) => hasDocuments && samePath(path, folder))
}

function toggleLibrary(key: string): void {
  const open = openLibraries.getState()
  openLibraries.set(open.includes(key) ? open.filter((other) => other !== key) : [...open, key])
  writeStorage(STORAGE_KEY, JSON.stringify(openLibraries.getState()))
}

const STORAGE_KEY = 'loomdesk.open-libraries'

function readOpenLibraries(): string[] {
  const stored = readStoredJson(STORAGE_KEY)
  return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
}
