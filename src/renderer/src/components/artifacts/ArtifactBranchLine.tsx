/*
 * Draws the row of a project that leads to its artifacts. A click first forgets what was open and
 * then opens the project's artifacts.
 */
import { Newspaper } from 'lucide-react'
import { type BranchLineState, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useAppActions } from '../sessions/index.ts'
import { Icon, ListRow } from '../ui/index.ts'
import type { ArtifactBranchLine as Line } from './artifactBranch.ts'
import { openTargetOf } from './panelTargets.ts'

export function ArtifactBranchLine({ line: { key, projectId }, isTabStop }: BranchLineState<Line>) {
  const { t } = useTranslation()
  const { openProjectItem } = useWorkbench()
  const { getState } = useAppActions()
  /** Leads to all of them, and not to the one that was read last. */
  const openList = () => {
    const sessions = getState().sessions.filter((session) => session.projectId === projectId)
    // Targets are kept per owner, so with sessions a and b three are cleared: that of the project,
    // that of a and that of b. This comes before openProjectItem, so that the view finds no target
    // when it opens.
    for (const owner of [projectId, ...sessions.map(({ id }) => id)]) openTargetOf(owner).set(undefined)
    openProjectItem({ kind: 'artifacts', projectId, id: projectId })
  }
  return (
    <div data-row={key} className="mx-2">
      <ListRow tabIndex={isTabStop ? 0 : -1} onClick={openList} className="pl-14">
        <Icon icon={Newspaper} className="text-subtle" />
        <span className="truncate">{t('artifacts.name')}</span>
      </ListRow>
    </div>
  )
}
