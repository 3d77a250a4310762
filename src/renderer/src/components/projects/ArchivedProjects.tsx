/*
 * Lists the archived projects of the current organisation with their folders, and offers to
 * restore each one. Restoring calls `setProjectArchived` with `false`, and a failure is told to
 * the person through `tellFailure`.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useOrganizationId, usePermissions } from '../account/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { isArchived, setProjectArchived, useProjects } from './projects.ts'

/** The way back for archived projects. Without any there is nothing to show. */
export function ArchivedProjects() {
  const { t } = useTranslation()
  const { organizationId } = useOrganizationId()
  const projects = useProjects(organizationId).projects.filter(isArchived)
  // This decides about the button alone: without the permission a person still sees which projects
  // are archived.
  const mayRestore = usePermissions().includes('project:refine')
  // Stands after all hooks, since React needs the same hooks in the same order on each render,
  // whether or not the list is empty.
  if (projects.length === 0) return null
  return (
    <SectionCard title={t('project.archived')}>
      {projects.map((project) => (
        <div key={project.id} className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <p className="wrap-anywhere">{project.title}</p>
            <p className="text-secondary wrap-anywhere text-muted">{project.repoPath}</p>
          </div>
          {mayRestore && (
            <Button
              variant="secondary"
              aria-label={`${t('project.restore')}: ${project.title}`}
              onClick={() => void tellFailure(setProjectArchived(project, false), t('project.notChanged'))}
            >
              {t('project.restore')}
            </Button>
          )}
        </div>
      ))}
    </SectionCard>
  )
}
