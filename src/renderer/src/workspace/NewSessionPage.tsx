import { useWorkbench } from '../contributions/index.ts'
import { useOrganizationId } from '../components/account/index.ts'
import { DraftView } from '../components/composer/index.ts'
import { useProjects } from '../components/projects/index.ts'

interface NewSessionPageProps {
  folder?: string
  projectId?: string
  continues?: string
  /** Tells this page from one that the person opens after it. */
  openedAt?: number
}

/** Where a session begins. It takes the place of this page as soon as it exists. */
export function NewSessionPage({ folder, projectId, continues, openedAt }: NewSessionPageProps) {
  const { replaceDraft, openView } = useWorkbench()
  const { organizationId } = useOrganizationId()
  const { projects } = useProjects(projectId ? organizationId : null)
  const project = projects.find(({ id }) => id === projectId)
  return (
    <DraftView
      folder={folder ?? project?.repoPath ?? undefined}
      project={project}
      continues={continues}
      onCreated={(sessionId) => replaceDraft(sessionId, openedAt)}
      onOpenSettings={(section, item) => openView('settings', { section, item })}
      onOpenModels={() => openView('models', {})}
    />
  )
}
