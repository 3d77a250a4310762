/*
 * Shows the open files of a session as closable tabs, with undo and save buttons for the active
 * one when it is a text. The list of paths and the active path come from useWorkspaceFiles, while
 * the unsaved dot and the buttons each subscribe to the document of their own path. Closing goes
 * through closeFile instead of changing the list here.
 */
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { CommandIconButton } from '../../contributions/CommandControls.tsx'
import { ClosableTabs } from '../ui/index.ts'
import { closeFile } from './closeFile.ts'
import { documentOf } from './fileDocuments.ts'
import { splitPath } from './filePath.ts'
import { UndoButton } from './UndoButton.tsx'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

/** The open files of a session in a row, and what can be done with the one on screen. */
export function FileTabs({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { paths, active, openFile } = useWorkspaceFiles(sessionId)
  const names = paths.map((path) => splitPath(path).name)
  return (
    <ClosableTabs
      label={t('files.open')}
      tabs={paths.map((path) => {
        const { name } = splitPath(path)
        // A name found at two places is ambiguous. With a/index.ts and b/index.ts the first index
        // is 0 and the last is 1, so both tabs show their full paths; a lone name has equal
        // indexes and stays short.
        const isAmbiguous = names.indexOf(name) !== names.lastIndexOf(name)
        return {
          id: path,
          name: isAmbiguous ? path : name,
          title: path,
          mark: <UnsavedMark sessionId={sessionId} path={path} />,
        }
      })}
      active={active}
      nameClosing={(name) => t('files.close', { name })}
      onChoose={openFile}
      onClose={(path) => closeFile(workbench, sessionId, path)}
    >
      {active !== undefined && <FileActions sessionId={sessionId} path={active} />}
      <CommandIconButton command="files" />
    </ClosableTabs>
  )
}

interface FileProps {
  sessionId: string
  path: string
}

/**
 * Subscribes by itself, so a change in one document need not redraw the whole row of tabs.
 */
function UnsavedMark({ sessionId, path }: FileProps) {
  const { t } = useTranslation()
  if (!useIsUnsaved({ sessionId, path })) return null
  return (
    <span className="relative size-1.5 shrink-0 rounded-full bg-accent">
      <span className="sr-only">{t('files.unsaved')}</span>
    </span>
  )
}

/** The buttons of the open file. They keep their places while the person writes. */
function FileActions({ sessionId, path }: FileProps) {
  const document = documentOf(sessionId, path)
  // The selector narrows the state to a boolean, so typing in a text doesn't redraw the buttons
  // through this subscription.
  const isText = useStore(document, ({ kind }) => kind === 'text')
  const isUnsaved = useIsUnsaved({ sessionId, path })
  // Pictures, files still being read and files that failed get no buttons. For a text, saving is
  // disabled rather than removed when there is nothing to save.
  if (!isText) return null
  return (
    <>
      <UndoButton onUndo={() => void document.withEditor((editor) => editor.undo())} />
      <CommandIconButton command="saveFile" disabled={!isUnsaved} />
    </>
  )
}

/**
 * False for any kind but text, since isUnsaved is read only after that check.
 */
function useIsUnsaved({ sessionId, path }: FileProps): boolean {
  return useStore(documentOf(sessionId, path), (state) => state.kind === 'text' && state.isUnsaved)
}
