import { FileWarning, Pencil, Trash2, Workflow } from 'lucide-react'
import { memo, useContext } from 'react'
import {
  CircumstancesContext,
  ProjectItemLine,
  type ProjectItemLineState,
  useWorkbench,
} from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSession } from '../sessions/index.ts'
import { uiStatus } from '../sessions/sidebarStatus.ts'
import { StatusBullet } from '../sessions/StatusBullet.tsx'
import { DropdownMenuItem } from '../ui/index.ts'
import { DeleteFlowboardDialog } from './DeleteFlowboardDialog.tsx'
import type { ListedFlowboard } from './projectFlowboards.ts'

/** A board below its project in the sidebar. It shows how its conversation stands, which has no line of its own. */
export const FlowboardLine = memo(function FlowboardLine(props: ProjectItemLineState<ListedFlowboard>) {
  const { projectId, item, actions } = props
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  const { permissions } = useContext(CircumstancesContext)
  const session = useSession(item.id)
  const status = session && uiStatus(session)
  return (
    <ProjectItemLine
      {...props}
      icon={item.copy === undefined ? Workflow : FileWarning}
      label={t('flowboard.name')}
      note={status && status !== 'stopped' && <StatusBullet status={status} className="group-hover/line:hidden" />}
      menu={
        <>
          {permissions.includes('project:refine') && item.copy === undefined && (
            <DropdownMenuItem asks icon={Pencil} onSelect={() => void actions.askTitle(projectId, item)}>
              {t('project.rename')}
            </DropdownMenuItem>
          )}
          {permissions.includes('project:archive') && (
            <DropdownMenuItem
              danger
              icon={Trash2}
              onSelect={() => openDialog(DeleteFlowboardDialog, { projectId, flowboard: item })}
            >
              {t('flowboard.deleteBoard')}
            </DropdownMenuItem>
          )}
        </>
      }
    />
  )
})
