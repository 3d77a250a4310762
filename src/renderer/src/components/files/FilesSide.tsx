/*
 * Shows the tabs of a session's open files with the editor of the active one below them. With no
 * active file, the room goes to the file tree, or to a short notice when the tree already stands
 * beside. While a file is active, an effect puts it and a way to save it into two shared stores.
 */
import { useEffect } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { useHasRoomForPanel } from '../../contributions/useIsPhone.ts'
import { EmptyState } from '../ui/index.ts'
import { EditorPane } from './EditorPane.tsx'
import { documentOf } from './fileDocuments.ts'
import { FileTabs } from './FileTabs.tsx'
import { FileTreePanel } from './FileTreePanel.tsx'
import { isTreeBeside, savingOfShown, shownFile } from './openFiles.ts'
import { useWorkspaceFiles } from './useWorkspaceFiles.ts'

/** The open files of a session, one at a time, and where there is none the way to all of them. */
export function FilesSide({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { paths, active } = useWorkspaceFiles(sessionId)
  const hasRoom = useHasRoomForPanel()
  // The hook stands left of "&&" so that it runs on each render. Behind hasRoom it could be
  // skipped, which React forbids.
  const hasTreeBeside = useStore(isTreeBeside) && hasRoom
  useEffect(() => {
    if (active === undefined) return undefined
    shownFile.set({ sessionId, path: active })
    savingOfShown.set(() => documentOf(sessionId, active).save())
    // Runs before the effect for the next file, so neither store keeps pointing at a file that is
    // no longer shown.
    return () => {
      shownFile.set(undefined)
      savingOfShown.set(undefined)
    }
  }, [sessionId, active])

  return (
    <div className="flex h-full flex-col">
      {paths.length > 0 && <FileTabs sessionId={sessionId} />}
      <div className="min-h-0 flex-1">
        {active !== undefined && <EditorPane key={active} sessionId={sessionId} path={active} />}
        {active === undefined && !hasTreeBeside && (
          <div className="h-full px-1 pt-2">
            <FileTreePanel sessionId={sessionId} />
          </div>
        )}
        {active === undefined && hasTreeBeside && <EmptyState title={t('files.noneOpen')} />}
      </div>
    </div>
  )
}
