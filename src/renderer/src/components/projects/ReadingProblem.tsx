import type { ProjectFailure } from '@loomdesk/ipc/areas/project'
import { useTranslation } from '../../i18n/index.ts'
import { InlineError } from '../ui/index.ts'

interface ReadingProblemProps {
  error: ProjectFailure
  onRetry(): Promise<void>
  className?: string
}

/** Says why something of a project could not be read, and offers to try again. */
export function ReadingProblem({ error, onRetry, className = 'm-4' }: ReadingProblemProps) {
  const { t } = useTranslation()
  return (
    <InlineError className={className} onRetry={onRetry}>
      {t(`project.error.${error}`)}
    </InlineError>
  )
}
