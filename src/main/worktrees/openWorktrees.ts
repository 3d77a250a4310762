import { worktreeChannels, worktreesRoot } from '@loomdesk/ipc/areas/worktree'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { AgentCopies } from './agentCopies.ts'
import { SessionCopies, type SessionCopiesNeeds } from './sessionCopies.ts'
import { UnfinishedCopies } from './unfinishedCopies.ts'
import { WorktreeFolders, type WorktreeFoldersNeeds } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'

interface Needs extends ServiceBase, SessionCopiesNeeds, WorktreeFoldersNeeds {}

/** Opens the copies of projects in which sessions work apart from the person's own files. */
export function openWorktrees(needs: Needs) {
  const manager = new WorktreeManager(new WorktreeFolders(needs))
  const unfinished = new UnfinishedCopies(needs.dataDir)
  const copies = new SessionCopies({ ...needs, manager, unfinished })
  const agentCopies = new AgentCopies({
    manager,
    unfinished,
    getSession: (sessionId) => needs.getSessions().store.requireRecord(sessionId),
  })
  const sessionModule: SessionModule = {
    removal: {
      name: 'worktree',
      listTargets: ({ id, projectPath, worktreePath = '', branch = '' }, { removeWorktree }) => [
        id,
        projectPath,
        removeWorktree ? 'force' : '',
        worktreePath,
        branch,
      ],
      async remove([sessionId = '', projectPath = '', force, worktreePath, branch = '']) {
        const isForced = force === 'force'
        await agentCopies.removeAll(sessionId, projectPath, isForced)
        if (worktreePath) await copies.remove({ worktreePath, branch, projectPath, isForced })
      },
    },
  }
  return {
    manager,
    copies,
    agentCopies,
    sessionModule,
    settings: [worktreesRoot],
    channels: serve(worktreeChannels, {
      'worktree:list': ({ projectPath }) => manager.listWorktrees(projectPath),
      'worktree:create': (request) => manager.createWorktree(request),
      'worktree:remove': ({ path }) => manager.removeWorktree(path),
      'worktree:integrate': (request) => manager.integrate(request),
      'worktree:preview': ({ projectPath }) => copies.preview(projectPath),
      'worktree:findWork': ({ sessionId }) => copies.findWork(sessionId),
      'worktree:bringBack': ({ sessionId }) => copies.bringBack(sessionId),
    }),
    start: () => copies.clearUnfinished(),
  }
}
