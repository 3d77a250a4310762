import { useWorkbench } from '../contributions/index.ts'
import { useOrganizationId } from '../components/account/index.ts'
import { DraftView } from '../components/composer/index.ts'
import { useProjects } from '../components/projects/index.ts'

interface NewSessionPageProps {
  folder?: string
  projectId?: string
  /** Tells this page from one that the person opens after it. */
  openedAt?: number
}

/** Where a session begins. It takes the place of this page as soon as it exists. */
export function NewSessionPage({ folder, projectId, openedAt }: NewSessionPageProps) {
  const { replaceDraft, openView } = useWorkbench()
  const { organizationId } = useOrganizationId()
  const { projects } = useProjects(projectId ? organizationId : null)
  const project = projects.find(({ id }) => id === projectId)
  return (
    <DraftView
      folder={folder ?? project?.repoPath ?? undefined}
      project={project}
      onCreated={(sessionId) => replaceDraft(sessionId, openedAt)}
      onOpenSettings={(section) => openView('settings', { section })}
    />
  )
}
