/*
 * Loads a project by its id and shows a spinner, a problem with a way to retry, or the document.
 */
import { useTranslation } from '../../../i18n/index.ts'
import { Button, InlineError, Spinner } from '../../ui/index.ts'
import { useProject } from '../projects.ts'
import { ProjectDocument } from './ProjectDocument.tsx'

interface ProjectPanelProps {
  projectId: string
  onOpenPlan(planId: string): void
}

/** What a project is about, with what its people and agents have to say on it. */
export function ProjectPanel({ projectId, onOpenPlan }: ProjectPanelProps) {
  const { t } = useTranslation()
  const { project, loading, error, reload } = useProject(projectId)
  const problem = error && (
    <InlineError
      className="m-4"
      action={
        <Button size="sm" variant="secondary" onClick={() => void reload()}>
          {t('common.retry')}
        </Button>
      }
    >
      {t(`project.error.${error}`)}
    </InlineError>
  )
  // Without a project, loading goes before the problem, so the two do not show together.
  if (!project) {
    return loading ? (
      <div className="grid h-40 place-items-center">
        <Spinner />
      </div>
    ) : (
      problem
    )
  }
  // A project that is still known stays in view below the problem. The key gives another project a
  // new document, so no local state carries over.
  return (
    <>
      {problem}
      <ProjectDocument key={projectId} project={project} onOpenPlan={onOpenPlan} />
    </>
  )
}
