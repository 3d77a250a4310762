import type { Workbench } from '../../contributions/index.ts'
import { hasRoomForPanel } from '../../contributions/useIsPhone.ts'
import { focusComposer } from '../sessions/focusComposer.ts'
import { CloseFileDialog } from './CloseFileDialog.tsx'
import { documentOf, forgetDocument } from './fileDocuments.ts'
import { focusFile } from './focusFile.ts'
import { openFilesOf, removeOpenFile } from './openFiles.ts'

/** Closes a file, after a question when its text is not saved. The keyboard goes on in its neighbour. */
export function closeFile({ openDialog }: Workbench, sessionId: string, path: string): void {
  const document = documentOf(sessionId, path)
  const close = () => {
    removeOpenFile(sessionId, path)
    forgetDocument(sessionId, path)
    const { active } = openFilesOf(sessionId).getState()
    if (active !== undefined) focusFile(sessionId, active)
    else if (hasRoomForPanel()) focusComposer(sessionId)
  }
  if (!isUnsaved()) {
    close()
    return
  }
  openDialog(CloseFileDialog, {
    path,
    onDiscard: close,
    async onSave() {
      await document.save()
      // A file that could not be saved stays open, and says why.
      if (!isUnsaved()) close()
    },
  })

  function isUnsaved(): boolean {
    const state = document.getState()
    return state.kind === 'text' && state.isUnsaved
  }
}
