import { worktreeChannels, worktreesRoot } from '@loomdesk/ipc/areas/worktree'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { WorktreeFolders, type WorktreeFoldersNeeds } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'

interface Needs extends ServiceBase, WorktreeFoldersNeeds {}

/** Opens the copies of projects in which sessions work apart from the person's own files. */
export function openWorktrees(needs: Needs) {
  const manager = new WorktreeManager(new WorktreeFolders(needs))
  return {
    manager,
    settings: [worktreesRoot],
    channels: serve(worktreeChannels, {
      'worktree:list': ({ projectPath }) => manager.listWorktrees(projectPath),
      'worktree:create': (request) => manager.createWorktree(request),
      'worktree:remove': ({ path }) => manager.removeWorktree(path),
      'worktree:integrate': (request) => manager.integrate(request),
    }),
  }
}
