/*
 * Lists the documents of a folder or project as flat lines for the sidebar, with depth and
 * parentKey telling what lies in what. Which libraries are open is shared by all branches and
 * written to storage, while the folders within a library are opened in its tree. A store per
 * library builds its lines anew whenever the open libraries, the folder list, the linked folders
 * or a tree it follows change. listLibrary and listLinked call each other to put linked folders
 * below their project.
 */
import type { DocumentLibrary, LinkedFolder } from '@loomdesk/ipc/areas/documents'
import type { BranchLine, BranchPlace } from '../../contributions/index.ts'
import { followEach, joinStops, readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'
import { folderList, samePath } from '../folders/index.ts'
import { documentActions } from './documentActions.ts'
import { canBeRenamed, type DocumentRow, libraryTreeOf, listDocumentRows } from './libraryTree.ts'
import { linkedFoldersOf } from './linkedFolders.ts'

/** A line of the sidebar: a library, a document or folder in it, or why it cannot be read. */
export interface DocumentBranchLine extends BranchLine {
  library: DocumentLibrary
  /** How many libraries it lies in. */
  depth: number
  /** The library is a folder elsewhere. */
  linked?: LinkedFolder | undefined
  /**
   * Absent on the line of a library itself and on the line of an error.
   */
  row?: DocumentRow
  error?: string
}

const STORAGE_KEY = 'loomdesk.open-libraries'

/** The libraries whose documents the sidebar shows, by their names as text. They are the same after a restart. */
const openLibraries = new Store<readonly string[]>(readOpenLibraries())

/** The lines of the documents of a folder or a project. They are read once the person has opened them. */
const branchOf = storePerKey((name) => {
  // The key is the library as JSON, so the same library has to be written with its properties in
  // the same order everywhere.
  const library = JSON.parse(name) as DocumentLibrary
  const { projectFilesId } = library
  const store = new Store<readonly DocumentBranchLine[]>([], () => {
    const followTrees = followEach((_, tree: DocumentLibrary) => libraryTreeOf(tree).subscribe(update))
    const update = () => {
      // A project always has its line. A folder has one only once the folder list says that it has
      // documents.
      const isThere = projectFilesId !== undefined || hasDocuments(library.folderPath)
      const lines = isThere ? listLibrary(library, { depth: 0 }) : []
      // Folders within a tree have isOpen, too, but also a row. What remains are the open
      // libraries, linked ones included, and only their trees are followed.
      const open = lines.filter(({ isOpen, row }) => isOpen && !row).map((line) => line.library)
      followTrees(new Map(open.map((tree) => [JSON.stringify(tree), tree])))
      store.set(lines)
    }
    const links = projectFilesId === undefined ? undefined : linkedFoldersOf(projectFilesId)
    const stop = joinStops([openLibraries.subscribe(update), folderList.subscribe(update), links?.subscribe(update)])
    update()
    return () => {
      // An empty map leaves no tree to follow.
      followTrees(new Map())
      stop()
    }
  })
  return store
})

export const documentBranch = ({ folder, projectId }: BranchPlace) =>
  branchOf(JSON.stringify(folder === undefined ? { projectFilesId: projectId } : { folderPath: folder }))

/** Whether the folder's library has any documents. */
export function hasDocuments(folder: string | undefined): boolean {
  const { value: folders = [] } = folderList.getState()
  return folder !== undefined && folders.some(({ path, hasDocuments }) => hasDocuments && samePath(path, folder))
}

function listLibrary(
  library: DocumentLibrary,
  place: Pick<DocumentBranchLine, 'depth' | 'linked'> & { parentKey?: string },
): DocumentBranchLine[] {
  const name = JSON.stringify(library)
  const key = `documents:${name}`
  const isOpen = openLibraries.getState().includes(name)
  const header = { ...place, key, library, isOpen, toggle: () => toggleLibrary(name) }
  // A closed library returns here, before its tree is asked for, so nothing in it is read until it
  // is opened.
  if (!isOpen) return [header]
  const tree = libraryTreeOf(library)
  const { error } = tree.getState()
  const inner = { library, depth: place.depth + 1, linked: place.linked }
  const rows = listDocumentRows(tree.getState()).map((row): DocumentBranchLine => {
    const { key: path, parentKey: folder, isOpen: isFolderOpen, entry } = row
    return {
      ...inner,
      key: `${key}/${path}`,
      parentKey: folder === undefined ? key : `${key}/${folder}`,
      row,
      ...(isFolderOpen !== undefined && { isOpen: isFolderOpen, toggle: () => tree.toggle(path) }),
      ...(!place.linked?.readOnly &&
        canBeRenamed(entry) && { rename: (workbench) => void documentActions(workbench, library).rename(entry) }),
    }
  })
  // The "!" gives the line of the error a key apart from that of its library.
  const failure = error === null ? [] : [{ ...inner, key: `${key}!`, parentKey: key, error }]
  // An error takes the place of the library's own rows, but linked folders have trees of their own
  // and stay listed. A project has depth 0, its rows and linked folders 1, and the rows of those
  // 2.
  return [header, ...listLinked(library, { depth: inner.depth, parentKey: key }), ...(error === null ? rows : failure)]
}

function listLinked(
  { projectFilesId, linkedFolderId }: DocumentLibrary,
  place: { depth: number; parentKey: string },
): DocumentBranchLine[] {
  // A linked folder lists no further ones, which ends the calls between this function and
  // listLibrary.
  if (projectFilesId === undefined || linkedFolderId !== undefined) return []
  const { value: folders = [] } = linkedFoldersOf(projectFilesId).getState()
  return folders.flatMap((linked) => listLibrary({ projectFilesId, linkedFolderId: linked.id }, { ...place, linked }))
}

function toggleLibrary(name: string): void {
  const open = openLibraries.getState()
  // The list is replaced rather than changed in place, so the former state stays as it was.
  openLibraries.set(open.includes(name) ? open.filter((other) => other !== name) : [...open, name])
  writeStorage(STORAGE_KEY, JSON.stringify(openLibraries.getState()))
}

function readOpenLibraries(): string[] {
  const stored = readStoredJson(STORAGE_KEY)
  // Storage may hold anything. What is not a list counts as none open, and entries that are not
  // text are dropped.
  return Array.isArray(stored) ? stored.filter((name) => typeof name === 'string') : []
}
