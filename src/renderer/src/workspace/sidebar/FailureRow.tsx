/*
 * Draws a sidebar row for project contents that could not be read. The whole row retries on a
 * click, and the particular error appears only in its title.
 */
import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { RotateCw } from 'lucide-react'
import { Icon, ListRow } from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'

interface FailureRowProps {
  rowKey: string
  /**
   * When false, the row has tabIndex -1: the Tab key passes it by, but code can still focus it.
   */
  isTabStop: boolean
  error: ProjectFailure
  onRetry(): void
}

/** Stands for what could not be read of a project. */
export function FailureRow({ rowKey, isTabStop, error, onRetry }: FailureRowProps) {
  const { t } = useTranslation()
  return (
    <div data-row={rowKey} className="mx-2">
      <ListRow
        tabIndex={isTabStop ? 0 : -1}
        title={t(`project.error.${error}`)}
        onClick={onRetry}
        className="pl-14 text-muted"
      >
        <Icon icon={RotateCw} />
        <span className="truncate">{t('project.contentsFailed')}</span>
      </ListRow>
    </div>
  )
}
