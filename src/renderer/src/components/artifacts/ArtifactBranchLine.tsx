import { Newspaper } from 'lucide-react'
import { type BranchLineState, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Icon, ListRow } from '../ui/index.ts'
import type { ArtifactBranchLine as Line } from './artifactBranch.ts'

export function ArtifactBranchLine({ line: { key, projectId }, isTabStop }: BranchLineState<Line>) {
  const { t } = useTranslation()
  const { openProjectItem } = useWorkbench()
  return (
    <div data-row={key} className="mx-2">
      <ListRow
        tabIndex={isTabStop ? 0 : -1}
        onClick={() => openProjectItem({ kind: 'artifacts', projectId, id: projectId })}
        className="pl-14"
      >
        <Icon icon={Newspaper} className="text-subtle" />
        <span className="truncate">{t('artifacts.name')}</span>
      </ListRow>
    </div>
  )
}
