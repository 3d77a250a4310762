/*
 * Offers renaming and deleting for one board, each only with its own permission. Renaming asks for
 * a title and writes it through the project's boards, while deleting only opens a dialog that gets
 * the same board.
 */
import { MAX_TITLE_LENGTH } from '@loomdesk/ipc/constants/title'
import { Pencil, Trash2 } from 'lucide-react'
import { useContext } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { DropdownMenuItem } from '../ui/index.ts'
import { DeleteFlowboardDialog } from './DeleteFlowboardDialog.tsx'
import { flowboardsOf, type ListedFlowboard } from './projectFlowboards.ts'

/** What people can do with a board besides drawing on it. */
export function FlowboardMenuItems({ projectId, flowboard }: { projectId: string; flowboard: ListedFlowboard }) {
  const { t } = useTranslation()
  const { ask, openDialog } = useWorkbench()
  const { permissions } = useContext(CircumstancesContext)
  // A board with `copy` set cannot be renamed here, but it can still be deleted.
  const { id, title, copy } = flowboard
  // Failures are not caught here: the promise goes to `tellFailure` where the entry is chosen,
  // with the text to show.
  const rename = async () => {
    const newTitle = await ask({
      title: t('project.renameTitle', { title }),
      initialValue: title,
      maxLength: MAX_TITLE_LENGTH,
      confirmLabel: t('common.save'),
    })
    // No answer, an empty title and the unchanged title all end without a write.
    if (newTitle && newTitle !== title) await flowboardsOf(projectId).rename(id, newTitle)
  }
  return (
    <>
      {permissions.includes('project:refine') && copy === undefined && (
        <DropdownMenuItem asks icon={Pencil} onSelect={() => void tellFailure(rename(), t('project.notChanged'))}>
          {t('project.rename')}
        </DropdownMenuItem>
      )}
      {permissions.includes('project:archive') && (
        <DropdownMenuItem
          danger
          icon={Trash2}
          onSelect={() => openDialog(DeleteFlowboardDialog, { projectId, flowboard })}
        >
          {t('flowboard.deleteBoard')}
        </DropdownMenuItem>
      )}
    </>
  )
}
