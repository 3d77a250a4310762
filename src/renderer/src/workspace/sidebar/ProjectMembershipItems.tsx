/*
 * Offers menu entries that attach a session to a project or detach it from its present one. The
 * projects come from the current organization, and findProjectsFor narrows them to those that suit
 * the session. Both changes go through invoke, and tellFailure receives the promise along with the
 * text for a failed move. People without the launch permission get no entries at all.
 */
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { FolderKanban, FolderOutput } from 'lucide-react'
import { useOrganizationId, usePermissions } from '../../components/account/index.ts'
import { findProjectsFor, useProjects } from '../../components/projects/index.ts'
import {
  DropdownMenuItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../components/ui/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'

/** Moves a conversation into a project of its folder, or out of the one that it belongs to. */
export function ProjectMembershipItems({ session }: { session: SessionSummary }) {
  const { t } = useTranslation()
  const { organizationId } = useOrganizationId()
  const { projects } = useProjects(organizationId)
  // The return for a missing permission comes after all hooks, as React needs the same hooks in
  // the same order on every render.
  const mayMove = usePermissions().includes('project:launch')
  if (!mayMove) return null

  const { id: sessionId, projectId, planId } = session
  // Undefined when the session has no project or when its project is not in the loaded list. In
  // both cases the entry for taking it out is missing, as it is for a session that belongs to a
  // plan.
  const own = projects.find(({ id }) => id === projectId)
  const targets = findProjectsFor(session, projects)
  // The toast waits for the call to succeed. A rejection skips it and reaches tellFailure through
  // the returned promise.
  const move = async ({ id, title }: ProjectSummary) => {
    await invoke('session:attachToProject', { sessionId, projectId: id })
    pushToast({ title: t('project.moved', { title }) })
  }
  return (
    <>
      {targets.length > 0 && (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger icon={FolderKanban}>{t('project.moveTo')}</DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            {targets.map((project) => (
              <DropdownMenuItem
                key={project.id}
                onSelect={() => void tellFailure(move(project), t('project.notMoved'))}
              >
                {project.title}
              </DropdownMenuItem>
            ))}
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      {own && !planId && (
        <DropdownMenuItem
          icon={FolderOutput}
          onSelect={() => void tellFailure(invoke('session:detachFromProject', { sessionId }), t('project.notMoved'))}
        >
          {t('project.takeOut', { title: own.title })}
        </DropdownMenuItem>
      )}
    </>
  )
}
