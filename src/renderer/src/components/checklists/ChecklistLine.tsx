/*
 * Fills in the general sidebar line of a project item for checklists, with an icon, a count of
 * finished tasks and menu entries for renaming and deleting. Renaming goes through the `actions`
 * of the line, deletion through a dialog that the workbench opens.
 */
import type { ChecklistSummary } from '@loomdesk/ipc/areas/checklist'
import { Pencil, SquareCheckBig, Trash2 } from 'lucide-react'
import { memo, useContext } from 'react'
import {
  CircumstancesContext,
  ProjectItemLine,
  useWorkbench,
  type ProjectItemLineState,
} from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { DropdownMenuItem, DropdownMenuSeparator } from '../ui/index.ts'
import { checklistOf } from './checklist.ts'
import { DeleteChecklistDialog } from './DeleteChecklistDialog.tsx'

/** A checklist below its project in the sidebar. */
export const ChecklistLine = memo(function ChecklistLine(props: ProjectItemLineState<ChecklistSummary>) {
  const { projectId, item, actions } = props
  const { t } = useTranslation()
  // These counts come with the summary, so the line does not need the tasks themselves.
  const { doneCount, totalCount } = item
  return (
    <ProjectItemLine
      {...props}
      icon={SquareCheckBig}
      label={t('project.checklist')}
      note={
        totalCount > 0 && (
          <span className="text-secondary text-subtle tabular-nums group-hover/line:hidden">
            {doneCount}/{totalCount}
          </span>
        )
      }
      menu={
        <>
          <DropdownMenuItem asks icon={Pencil} onSelect={() => actions.askTitle(projectId, item)}>
            {t('project.rename')}
          </DropdownMenuItem>
          <DeletionItem {...{ projectId, item }} />
        </>
      }
    />
  )
})

function DeletionItem({ projectId, item }: Pick<ProjectItemLineState<ChecklistSummary>, 'projectId' | 'item'>) {
  const { t } = useTranslation()
  const { permissions } = useContext(CircumstancesContext)
  const { now, openDialog, openProjectItem } = useWorkbench()
  // Has to stay below the hooks, which React needs to be called in the same order on each render.
  if (!permissions.includes('project:archive')) return null
  const { id, title } = item
  const checklist = checklistOf(projectId, id)
  // Asks what is open at the moment of deletion, not when the dialog was opened. Only a person who
  // is looking at the deleted list is taken to its project; others stay where they are.
  const onDeleted = () => {
    if (now().projectItem?.id === id) openProjectItem({ kind: 'project', projectId, id: projectId })
  }
  return (
    <>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        danger
        icon={Trash2}
        onSelect={() => openDialog(DeleteChecklistDialog, { checklist, title, onDeleted })}
      >
        {t('checklists.delete')}
      </DropdownMenuItem>
    </>
  )
}
