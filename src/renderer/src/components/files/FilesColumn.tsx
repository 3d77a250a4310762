/*
 * Shows the file panel of the current session below a button that closes the view. The panel is
 * keyed by session id, so changing the session starts it anew with an empty search and no filter.
 * Without a session, only the button is shown.
 */
import { ArrowLeft } from 'lucide-react'
import { useContext, useEffect } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, Icon } from '../ui/index.ts'
import { FileTreePanel } from './FileTreePanel.tsx'
import { isTreeBeside } from './openFiles.ts'

/** The files of the session on screen, in the place of the conversations. */
export function FilesColumn() {
  const { t } = useTranslation()
  const { closeView } = useWorkbench()
  const { session } = useContext(CircumstancesContext)
  // The flag is true exactly while this column is mounted; the cleanup takes it back.
  useEffect(() => {
    isTreeBeside.set(true)
    return () => isTreeBeside.set(false)
  }, [])
  return (
    <div className="flex h-full flex-col gap-2 bg-sunken pt-2">
      <Button variant="ghost" className="mx-2 justify-start gap-2 px-2" onClick={closeView}>
        <Icon icon={ArrowLeft} />
        {t('sidebar.sessions')}
      </Button>
      <div className="min-h-0 flex-1">{session && <FileTreePanel key={session.id} sessionId={session.id} />}</div>
    </div>
  )
}
