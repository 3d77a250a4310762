/*
 * Builds the actions of one library: creating, opening, renaming, moving, importing, keeping,
 * deleting, revealing and describing its documents. Changes go to the other process through
 * invoke, a failure is handed to tellFailure, and the library's tree is reloaded afterwards. Moves
 * also tell the open documents of the new path. The helpers at the top share workbench and
 * library, so the returned functions need only paths or entries.
 */
import type { DocumentEntry, DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { temporaryFile } from '../../../../shared/documents/temporaryFile.ts'
import type { Workbench } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'
import { getDroppedFilePath, invoke } from '../../ipc/index.ts'
import { dismissToast, pushToast, tellFailure } from '../../store/index.ts'
import { focusText } from '../files/focusFile.ts'
import { DeleteDocumentDialog } from './DeleteDocumentDialog.tsx'
import { DescribeManyDialog } from './DescribeManyDialog.tsx'
import { documentLibrarySource } from './documentSource.ts'
import { libraryTreeOf } from './libraryTree.ts'
import { followMovedDocument, openDocument } from './openDocuments.ts'

/** What people do with the documents of a library. What fails tells them why. */
export function documentActions(workbench: Workbench, library: DocumentLibrary) {
  const { t } = i18n
  /** Answers whether it has worked. */
  const change = async (work: Promise<unknown>, failure: string) => {
    // Only a fulfilled promise sets this. Callers that go on to open or follow a document have to
    // check the answer first.
    let isDone = false
    const done = work.then(() => (isDone = true))
    await tellFailure(done, failure)
    // Awaited before the answer is given, so that callers find the tree already read again.
    await libraryTreeOf(library).reload()
    return isDone
  }
  const move = async (fromPath: string, toPath: string) => {
    const isDone = await change(invoke('documents:move', { ...library, fromPath, toPath }), t('documents.notMoved'))
    // After a failed move the document still has its old path, so nothing may follow it to the new
    // one.
    if (isDone) await followMovedDocument(workbench, { library, fromPath, toPath })
  }
  const askPath = async (folder: string, texts: { title: string; label: string }) => {
    const name = await workbench.ask({ ...texts, confirmLabel: t('documents.create') })
    // No name, or an empty one, gives undefined, and the callers then stop without a change.
    return name ? join(folder, name) : undefined
  }
  const describeAll = async () => {
    // Many documents take minutes.
    const notice = pushToast({ title: t('documents.indexing'), durationMs: 600_000 })
    // The counts are told within the promise given to change, so they appear only when indexing
    // has worked.
    const work = async () => {
      const { indexedCount, reusedCount, totalCount } = await invoke('documents:index', library)
      const counts = { indexed: indexedCount, reused: reusedCount, total: totalCount }
      pushToast({ title: t('documents.indexedToastTitle'), description: t('documents.indexedToastBody', counts) })
    }
    // The long notice goes away after success and failure alike. Without finally it could stay for
    // its full ten minutes.
    await change(
      work().finally(() => dismissToast(notice)),
      t('documents.indexFailed'),
    )
  }

  return {
    library,
    open: (path: string) => openDocument(workbench, { library, path }),
    async create(folder = ''): Promise<void> {
      const path = await askPath(folder, { title: t('documents.newFile'), label: t('documents.newFilePrompt') })
      if (path === undefined) return
      const place = { ...library, path }
      // The ending alone decides: “plan.XLSX” becomes a workbook with one empty sheet, any other
      // name an empty text.
      const isWorkbook = /\.xlsx$/i.test(path)
      const created = isWorkbook
        ? invoke('documents:writeSpreadsheet', { ...place, sheets: [{ name: t('documents.firstSheet'), cells: [] }] })
        : invoke('documents:write', { ...place, content: '' })
      if (!(await change(created, t('documents.notCreated')))) return
      libraryTreeOf(library).openWayTo(path)
      if (isWorkbook) {
        const { workbookOf } = await import('./workbook.ts')
        // The workbook is asked for the focus before it is opened below, whereas a text gets it
        // after opening.
        workbookOf(documentLibrarySource(library, path)).focusNext()
      }
      openDocument(workbench, { library, path })
      if (isWorkbook) return
      // Loaded only when a text has been created, as workbook.ts above is only for a workbook.
      const { openDocument: openText } = await import('../files/fileDocuments.ts')
      focusText(openText(documentLibrarySource(library, path)))
    },
    async createFolder(folder = ''): Promise<void> {
      const path = await askPath(folder, { title: t('documents.newFolder'), label: t('documents.newFolderPrompt') })
      if (path === undefined) return
      await change(invoke('documents:createFolder', { ...library, path }), t('documents.notCreated'))
      libraryTreeOf(library).openWayTo(`${path}/`)
    },
    async rename({ name, path }: DocumentEntry): Promise<void> {
      const changed = await workbench.ask({
        title: t('documents.rename', { name }),
        initialValue: name,
        confirmLabel: t('common.save'),
      })
      // A closed dialog, an empty name and the same name all leave the document alone. Otherwise
      // it keeps its folder: “notes/a.md” renamed to “b.md” moves to “notes/b.md”.
      if (changed && changed !== name) await move(path, join(folderOf(path), changed))
    },
    /** Into itself or what lies in it, a folder stays where it is. */
    async moveInto(path: string, folder: string): Promise<void> {
      // The slashes keep apart names that only begin alike: “a” cannot go into “a/b”, but it can
      // go into “ab”. The second check skips a document that is in that folder already.
      if (`${folder}/`.startsWith(`${path}/`) || folderOf(path) === folder) return
      await move(path, join(folder, path.slice(path.lastIndexOf('/') + 1)))
    },
    /** Copies files of the computer. One that cannot be copied keeps no other away. */
    async importFiles(files: readonly File[], folder: string): Promise<void> {
      const add = async (file: File) => {
        const sourcePath = await getDroppedFilePath(file)
        // Thrown within the async function, this becomes a rejection that tellFailure reports
        // under the name of the file.
        if (sourcePath === undefined) throw new Error(t('documents.dropUnsupported'))
        await invoke('documents:import', { ...library, sourcePath, path: join(folder, file.name) })
      }
      // One file after another, each with its own report. The tree is reloaded once after the
      // last, not for each file.
      for (const file of files) await tellFailure(add(file), t('documents.notImported', { name: file.name }))
      await libraryTreeOf(library).reload()
    },
    /** Takes a file that would be gone after a day among the others. */
    async keep({ path }: DocumentEntry): Promise<void> {
      // The new path has no folder, so the file lands at the top of the library. This is only for
      // entries whose path temporaryFile recognizes.
      await move(path, temporaryFile(path)!.name)
    },
    remove: (entry: DocumentEntry) =>
      workbench.openDialog(DeleteDocumentDialog, {
        entry,
        onDelete: () =>
          void change(
            invoke('documents:delete', { ...library, path: entry.path, recursive: true }),
            t('documents.notDeleted'),
          ),
      }),
    reveal: ({ path }: DocumentEntry) =>
      void tellFailure(invoke('documents:reveal', { ...library, path }), t('documents.notRevealed')),
    /** Asks first where that could be expensive. */
    async describe(): Promise<void> {
      const tree = libraryTreeOf(library)
      await tree.reload()
      // Counted after the reload, from the folders that the tree holds. 199 files are described at
      // once, 200 ask first.
      const files = [...tree.getState().folders.values()].flat().filter(({ kind }) => kind === 'file')
      if (files.length < MANY_DOCUMENTS) await describeAll()
      else workbench.openDialog(DescribeManyDialog, { count: files.length, onConfirm: () => void describeAll() })
    },
  }
}

/** A model reads some pages of each. */
const MANY_DOCUMENTS = 200

export type DocumentActions = ReturnType<typeof documentActions>

/**
 * An empty folder is the library itself, where a leading slash would make another path.
 */
const join = (folder: string, name: string) => (folder ? `${folder}/${name}` : name)
/**
 * “notes/a.md” gives “notes”. Without a slash lastIndexOf gives -1, which Math.max turns into 0,
 * so “a.md” gives "".
 */
const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))
