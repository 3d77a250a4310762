/*
 * Draws one line with the number of memories that agents propose, and a button that opens the
 * memory settings where there is a workbench and the client is not remote.
 */
import { Brain } from 'lucide-react'
import { useContext } from 'react'
import { type News, WorkbenchContext } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { Button, Icon } from '../ui/index.ts'

/** Says that agents of the conversation would like to remember something. Only the window may know what. */
export function ProposalsRow({ news }: { news: News }) {
  const { t } = useTranslation()
  const workbench = useContext(WorkbenchContext)
  // Anything that is no number would become NaN and pass the check for 0. The recognizes function
  // in memory.contribution.ts lets only numbers through.
  const count = Number(news.proposedMemories)
  if (count === 0) return null
  return (
    <div className="flex min-h-control flex-wrap items-center gap-2 text-muted">
      <Icon icon={Brain} size="sm" className="text-subtle" />
      {t('memory.wouldRemember', { count })}
      {workbench && !isRemoteClient && (
        <Button size="sm" variant="secondary" onClick={() => workbench.openView('settings', { section: 'memory' })}>
          {t('memory.look')}
        </Button>
      )}
    </div>
  )
}
