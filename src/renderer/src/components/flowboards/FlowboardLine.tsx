/*
 * Fills the shared project line with what belongs to a board: a workflow icon that becomes a
 * warning when the item has a `copy`, a status note that makes room on hover, and the board's
 * menu.
 */
import { FileWarning, Workflow } from 'lucide-react'
import { memo } from 'react'
import { ProjectItemLine, type ProjectItemLineState } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { FlowboardMenuItems } from './FlowboardMenuItems.tsx'
import { FlowboardStatus } from './FlowboardStatus.tsx'
import type { ListedFlowboard } from './projectFlowboards.ts'

/** A board below its project in the sidebar. */
export const FlowboardLine = memo(function FlowboardLine(props: ProjectItemLineState<ListedFlowboard>) {
  // `props` is also passed on whole, and what is set after the spread replaces any prop of the
  // same name.
  const { projectId, item } = props
  const { t } = useTranslation()
  return (
    <ProjectItemLine
      {...props}
      icon={item.copy === undefined ? Workflow : FileWarning}
      label={t('flowboard.name')}
      note={<FlowboardStatus flowboardId={item.id} className="group-hover/line:hidden" />}
      menu={<FlowboardMenuItems projectId={projectId} flowboard={item} />}
    />
  )
})
