import { useMemo } from 'react'
import { useWorkbench, type Workbench } from '../../contributions/index.ts'
import { useStore } from '../../store/index.ts'
import { addOpenFile, openFilesOf, type OpenFiles } from './openFiles.ts'
import { showCodeSide } from './codeSide.ts'

export interface WorkspaceFiles extends OpenFiles {
  /** Shows it beside the conversation, at a line when one is given. Lines are counted from 1. */
  openFile(path: string, line?: number): void
}

/** The files that are open for a session, and the way to others. Tree, viewer and the page of changes share them. */
export function useWorkspaceFiles(sessionId: string): WorkspaceFiles {
  const workbench = useWorkbench()
  const files = useStore(openFilesOf(sessionId))
  return useMemo(
    () => ({ ...files, openFile: (path, line) => openWorkspaceFile(workbench, sessionId, path, line) }),
    [files, workbench, sessionId],
  )
}

/** Opens a file from outside components, for the session on screen. */
export function openWorkspaceFile(
  { openPanel }: Pick<Workbench, 'openPanel'>,
  sessionId: string,
  path: string,
  line?: number,
): void {
  addOpenFile(sessionId, path)
  showCodeSide(sessionId, 'files')
  openPanel('code')
  if (line === undefined) return
  void import('./fileDocuments.ts').then(({ documentOf }) =>
    documentOf(sessionId, path).withEditor((editor) => editor.reveal(line)),
  )
}
