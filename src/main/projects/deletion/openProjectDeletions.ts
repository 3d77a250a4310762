/*
 * Connects the deletion of projects with sessions, the project store and the account service. One
 * set of journals is shared by the deletion itself and by the session module, which is how a
 * deletion under way keeps new sessions out and stops existing ones from running. Deletions that
 * were interrupted are taken up again by start. Both that and a deletion on request wait until the
 * sessions are ready.
 */
import { projectDeletionChannels } from '@loomdesk/ipc/areas/project'
import { serve } from '../../ipc/index.ts'
import type { ServiceBase } from '../../service/index.ts'
import type { SessionManager, SessionModule } from '../../sessions/index.ts'
import type { ProjectMirror } from '../projectMirror.ts'
import type { ProjectService } from '../projectService.ts'
import type { ProjectStore } from '../projectStore.ts'
import { ProjectDeletionJournals } from './projectDeletionJournal.ts'
import type { ProjectRemoval } from '../../world/index.ts'
import { ProjectDeletions } from './projectDeletions.ts'

interface Needs extends ServiceBase {
  sessions: SessionManager
  projects: {
    service: Pick<ProjectService, 'delete' | 'plans'>
    store: ProjectStore
    mirror: Pick<ProjectMirror, 'readProject'>
  }
  trashArtifacts(projectId: string, projectPath: string): Promise<number>
  /** What all services remove for a deleted project. */
  listRemovals(): readonly ProjectRemoval[]
  resolveAccountId(): string | undefined
}

/** Opens the deletion of projects, which keeps everything new out of those that are being deleted. */
export function openProjectDeletions(needs: Needs) {
  const { sessions } = needs
  const { mirror, service, store } = needs.projects
  const journals = new ProjectDeletionJournals(needs.dataDir)
  const deletions = new ProjectDeletions({
    ...needs,
    journals,
    // Gathers what is needed while the service can still answer for the project. The plans are
    // written to the local store first, then the project is read for its folder. If either request
    // fails, that failure is returned and no path is given.
    async prepare(projectId) {
      const listed = await service.plans(projectId)
      if (!listed.ok) return listed
      store.writeSessionSnapshots(projectId, listed.plans, needs.resolveAccountId())
      const read = await mirror.readProject(projectId)
      // An empty repoPath becomes undefined, so that it is not taken for a folder.
      return read.ok ? { ok: true, projectPath: read.project.repoPath || undefined } : read
    },
    deleteRemote: (projectId) => service.delete(projectId),
    listRemovals: () => [
      ...needs.listRemovals(),
      // The project's record lists its plans, so it is removed last.
      { name: 'project', remove: (projectId) => store.removeProject(projectId) },
    ],
  })
  const sessionModule: SessionModule = {
    // The session is added under the project's lock, after the check that no deletion is pending
    // or done. Without the lock, a deletion could begin between the check and the add and miss the
    // new session. Sessions without a project need none of this.
    aroundAdd({ projectId }, add) {
      if (projectId === undefined) add()
      else journals.withProjectTransaction(projectId, add)
    },
    // Throws when the session's project is deleted or being deleted, which keeps the agent from
    // starting. It takes no lock, as it only reads the records.
    preflight({ sessionId }) {
      const { projectId } = sessions.store.requireRecord(sessionId)
      if (projectId !== undefined) journals.assertSessionProjectIsOperable(projectId, sessionId)
    },
  }
  return {
    sessionModule,
    channels: serve(projectDeletionChannels, {
      async 'project:delete'({ projectId, removeWorktreesOf }) {
        await sessions.startup.waitUntilReady()
        const result = await deletions.deleteProjectWithSessions(projectId, removeWorktreesOf)
        if (!result.ok) return result
        // The answer gives a count in place of the session ids. Where no number of trashed
        // artifacts is known, 0 is reported, and an error about them is passed on without turning
        // the deletion into a failure.
        const { deletedSessionIds, trashedArtifacts = 0, artifactsTrashError } = result
        const detachedSessions = deletedSessionIds.length
        return {
          ok: true as const,
          detachedSessions,
          trashedArtifacts,
          ...(artifactsTrashError && { artifactsTrashError }),
        }
      },
    }),
    async start(): Promise<void> {
      await sessions.startup.waitUntilReady()
      await deletions.recoverPendingProjectDeletions()
    },
  }
}
