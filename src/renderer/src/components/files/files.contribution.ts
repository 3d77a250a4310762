/*
 * Adds the files view and four commands to the workbench: finding a file, showing or hiding the
 * tree, saving and closing. Which of them can run follows from the session and from the stores
 * `shownFile` and `savingOfShown`, which are listed in `follows` together with `isTreeBeside`.
 * Each `run` that reads a session or store with `!` relies on its own `when` having ruled out the
 * empty case.
 */
import { FileSearch, FolderTree, Save, X } from 'lucide-react'
import { contribute, lazyView, type Workbench } from '../../contributions/index.ts'
import { hasRoomForPanel } from '../../contributions/useIsPhone.ts'
import { i18n } from '../../i18n/index.ts'
import { showCodeSide } from './codeSide.ts'
// Loaded with the page: people type on at once, and the letters would be lost while it is fetched.
import { FileQuickOpen } from './FileQuickOpen.tsx'
import { isTreeBeside, leaveOpenFile, savingOfShown, shownFile } from './openFiles.ts'
import { listUnsavedFiles } from './unsavedFiles.ts'

declare module '../../contributions/views.ts' {
  interface Views {
    files: Record<string, never>
  }
}

const isFileShown = () => shownFile.getState() !== undefined

contribute('files', {
  follows: [shownFile, savingOfShown, isTreeBeside],
  views: { files: { Column: lazyView(async () => (await import('./FilesColumn.tsx')).FilesColumn) } },
  // Drafts are looked up only when the session is deleted; otherwise the answer is undefined, as
  // it is without drafts. `listUnsavedFiles` answers an empty list when storage fails, so no loss
  // is announced then either.
  async endsWithSession({ id }, isDeleted) {
    const unsaved = isDeleted ? await listUnsavedFiles(id) : []
    return unsaved.length > 0 ? i18n.t('files.lostWithSession', { paths: unsaved.join(', ') }) : undefined
  },
  commands: {
    goToFile: {
      label: 'files.goTo',
      asks: true,
      icon: FileSearch,
      shortcut: 'Mod+P',
      when: ({ session }) => session !== null,
      run: ({ openDialog, now }) => openDialog(FileQuickOpen, { sessionId: now().session!.id }),
    },
    files: {
      label: 'files.show',
      icon: FolderTree,
      in: ['session'],
      when: ({ session }) => session !== null,
      on: { when: () => isTreeBeside.getState() && hasRoomForPanel(), label: 'files.hide' },
      run: toggleTree,
    },
    saveFile: {
      label: 'files.save',
      icon: Save,
      shortcut: 'Mod+S',
      when: () => savingOfShown.getState() !== undefined,
      run: () => savingOfShown.getState()!(),
    },
    closeFile: {
      label: 'files.closeShown',
      icon: X,
      shortcut: 'Mod+W',
      when: isFileShown,
      async run(workbench) {
        // Read before the import is awaited, so that the file on screen at the start is closed,
        // even if another is shown meanwhile.
        const { sessionId, path } = shownFile.getState()!
        const { closeFile } = await import('./closeFile.ts')
        closeFile(workbench, sessionId, path)
      },
    },
  },
})

/** Shows or hides the files in the left column. Where the panel lies over that column, the panel shows them. */
function toggleTree({ now, openView, closeView, openPanel }: Workbench): void {
  // `leaveOpenFile` clears the active path but keeps the tab, so the list of files can take the
  // place of an open file.
  if (!hasRoomForPanel()) {
    const { id } = now().session!
    leaveOpenFile(id)
    showCodeSide(id, 'files')
    openPanel('code')
  } else if (isTreeBeside.getState()) {
    closeView()
  } else {
    openView('files', {})
  }
}
