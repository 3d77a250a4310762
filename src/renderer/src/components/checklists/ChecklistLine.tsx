import type { ChecklistSummary } from '@loomdesk/ipc/areas/checklist'
import { Pencil, SquareCheckBig } from 'lucide-react'
import { memo } from 'react'
import { ProjectItemLine, type ProjectItemLineState } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { DropdownMenuItem } from '../ui/index.ts'

/** A checklist below its project in the sidebar. */
export const ChecklistLine = memo(function ChecklistLine(props: ProjectItemLineState<ChecklistSummary>) {
  const { projectId, item, actions } = props
  const { t } = useTranslation()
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
        <DropdownMenuItem asks icon={Pencil} onSelect={() => actions.askTitle(projectId, item)}>
          {t('project.rename')}
        </DropdownMenuItem>
      }
    />
  )
})
