/*
 * Builds the objects that manage a project's copies once from one set of needs, and answers them
 * with the session hooks, the setting and the channel handlers that use them. The folders, the
 * manager and the record of unfinished copies are shared, so agent, task and session copies work
 * on the same state. Channel requests go to the manager, the session copies, the folder changes or
 * the purge, while the session module reacts to turns, engine events and the removal of a session.
 * The caller has to run start, which waits for the sessions before it clears up what was left.
 */
import { localizedError } from '@loomdesk/ipc'
import { projectPurgeChannels } from '@loomdesk/ipc/areas/projectPurge'
import { worktreeChannels, worktreesRoot, workspaceChangeChannels } from '@loomdesk/ipc/areas/worktree'
import { serve } from '../ipc/index.ts'
import type { ApprovalGate } from '../approvals/index.ts'
import type { FolderStore } from '../folders/index.ts'
import type { openJobs } from '../jobs/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule, SessionRecord } from '../sessions/index.ts'
import { AgentCopies, isAgentCopyOf } from './agentCopies.ts'
import { FolderChanges } from './folderChanges.ts'
import { ProjectPurge } from './projectPurge.ts'
import { SessionCopies } from './sessionCopies.ts'
import { isTaskCopyOf, TaskCopies } from './taskCopies.ts'
import { UnfinishedCopies } from './unfinishedCopies.ts'
import { WorktreeFolders, type WorktreeFoldersNeeds } from './worktreeFolders.ts'
import { WorktreeManager } from './worktreeManager.ts'
import { createWorktreeTools } from './worktreeTools.ts'

interface Needs extends ServiceBase, WorktreeFoldersNeeds {
  sessions: SessionManager
  approvals: Pick<ApprovalGate, 'approve'>
  folders: Pick<FolderStore, 'docsDirectory' | 'list'>
  /** Where there are jobs in the background. */
  getJobs?(): Pick<ReturnType<typeof openJobs>['service'], 'endIn' | 'listIn'>
  /** The launches of project plans, which may take up a copy that is about to be removed. */
  getLaunches?(): {
    findPlan(session: SessionRecord): string | undefined
    whileAlone(planId: string, work: () => Promise<void>): Promise<void>
  }
}

/** The session whose agents may be writing in a copy. Some have it for themselves, and their session works elsewhere. */
function findWorker({ activity, store }: SessionManager, copy: string): SessionRecord | undefined {
  // Owning a copy is not enough: the session must also be working. An idle session whose id
  // matches the copy does not count.
  const isOwner = (record: SessionRecord) =>
    (isAgentCopyOf(record.id, copy) || isTaskCopyOf(record.id, copy)) && activity.isWorking(record)
  // The activity is asked first. The records are searched only when it finds nobody, which covers
  // a session that works elsewhere while its agents write in this copy.
  return activity.findWorker(copy) ?? store.records().find(isOwner)
}

/** Fails while an agent works in the copy, which would lose what it is about to write. */
function requireRest(sessions: SessionManager, copy: string): void {
  const worker = findWorker(sessions, copy)
  if (!worker) return
  const { title } = worker
  throw localizedError(`The agent of "${title}" is at work in ${copy}.`, 'worktree.inUse', { title })
}

/** Opens the copies of projects in which sessions work apart from the person's own files. */
export function openWorktrees(needs: Needs) {
  const { sessions } = needs
  // The two objects need each other. The arrow function reads folderChanges only when it is
  // called, so the constructor must not call onMaking: the constant below is not initialized yet
  // and reading it would throw.
  const folders = new WorktreeFolders({ ...needs, onMaking: () => folderChanges.noteMissingCopies() })
  // The order in the literal matters: needs.folders is the store of folders, and the
  // WorktreeFolders after the spread replaces it.
  const folderChanges = new FolderChanges({ ...needs, folders })
  const manager = new WorktreeManager({ ...needs, folders })
  const unfinished = new UnfinishedCopies(needs)
  // SessionCopies gets WorktreeFolders under the name folders, so this one method of the store is
  // handed over separately.
  const docsDirectory = (folder: string) => needs.folders.docsDirectory(folder)
  const copies = new SessionCopies({ ...needs, docsDirectory, folders, manager, unfinished })
  const agentCopies = new AgentCopies({
    manager,
    unfinished,
    getSession: (sessionId) => sessions.store.requireRecord(sessionId),
  })
  const taskCopies = new TaskCopies({ ...needs, folders, manager, unfinished })
  const purge = new ProjectPurge({
    ...needs,
    folders,
    manager,
    listSessions: () => sessions.store.records(),
    // Without getJobs the chain yields undefined, which counts as an empty list, so the worker
    // alone decides.
    isBusy: (folder) =>
      findWorker(sessions, folder) !== undefined || (needs.getJobs?.().listIn(folder) ?? []).length > 0,
  })
  const sessionModule: SessionModule = {
    async preflight({ sessionId }) {
      await folderChanges.returnFromLostCopy(sessionId)
    },
    readNotes: (sessionId) => folderChanges.readNote(sessionId),
    tools: (sessionId) => createWorktreeTools({ ...needs, manager, copies, folderChanges }, sessionId),
    onEngineEvent(sessionId, { type }) {
      if (type === 'status') folderChanges.applyRequest(sessionId)
    },
    async onTurnAtRest(sessionId) {
      await folderChanges.returnFromLostCopy(sessionId)
    },
    removal: {
      name: 'worktree',
      // The targets are plain strings, and remove reads them by position: change the order in both
      // or in neither. An empty string stands for what is absent. A session without a worktree,
      // branch or plan, removed without force, gives id, project, four empty strings and the
      // workspace root.
      listTargets(session, { removeWorktree }) {
        const { id, projectPath, workspaceRoot, worktreePath = '', branch = '' } = session
        const planId = needs.getLaunches?.().findPlan(session) ?? ''
        return [id, projectPath, removeWorktree ? 'force' : '', worktreePath, branch, planId, workspaceRoot]
      },
      async remove([sessionId = '', projectPath = '', force, worktreePath, branch = '', planId, workspaceRoot]) {
        const isForced = force === 'force'
        // The empty string becomes undefined again here, so that it is not taken for a path.
        await agentCopies.removeAll({ sessionId, projectPath, worktreePath: worktreePath || undefined, isForced })
        await taskCopies.removeAll(projectPath, sessionId, isForced)
        // The session may have gone to another repository.
        if (workspaceRoot && workspaceRoot !== projectPath)
          await taskCopies.removeAll(workspaceRoot, sessionId, isForced)
        // Agent and task copies are removed by now, also for a session that has no worktree of its
        // own.
        if (!worktreePath) return
        const remove = () => copies.remove({ worktreePath, branch, projectPath, isForced })
        const launches = needs.getLaunches?.()
        // A copy that belongs to a plan is removed within whileAlone, so that no launch of that
        // plan takes it up meanwhile.
        await (planId && launches ? launches.whileAlone(planId, remove) : remove())
      },
    },
  }
  return {
    manager,
    copies,
    agentCopies,
    taskCopies,
    sessionModule,
    settings: [worktreesRoot],
    channels: {
      ...serve(worktreeChannels, {
        'worktree:list': ({ projectPath }) => manager.listWorktrees(projectPath),
        'worktree:create': (request) => manager.createWorktree(request),
        async 'worktree:remove'({ path, ...options }) {
          // This comes before anything is touched: when it throws, no job is ended and the copy
          // stays.
          requireRest(sessions, path)
          // The jobs are ended through a callback, so the manager decides when that happens.
          // Without getJobs it does nothing.
          await manager.removeWorktree(path, { ...options, close: async () => needs.getJobs?.().endIn(path) })
          // Reached only after a removal that succeeded, since a failed one rejects the request
          // first.
          await folderChanges.reconcileRemovedWorktrees()
        },
        'worktree:integrate': (request) => manager.integrate(request),
        'worktree:preview': ({ projectPath }) => copies.preview(projectPath),
        'worktree:findWork': ({ sessionId }) => copies.findWork(sessionId),
        'worktree:findWorkOfDeleted': ({ sessionIds }) => copies.findWorkOfDeleted(sessionIds),
        'worktree:listCommits': ({ sessionId }) => copies.listCommits(sessionId),
        'worktree:previewBringBack': ({ sessionId }) => copies.previewBringBack(sessionId),
        'worktree:bringBack': ({ sessionId, message }) => copies.bringBack(sessionId, message),
      }),
      ...serve(workspaceChangeChannels, {
        'session:changeWorkspace': ({ sessionId, path }) => folderChanges.changeWorkspaceRoot(sessionId, path),
      }),
      ...serve(projectPurgeChannels, {
        'project:purgePreview': ({ projectId }) => purge.preview(projectId),
        'project:purgeApply': (request) => purge.apply(request),
        'project:purgeRestore'({ operationId }) {
          folderChanges.noteMissingCopies()
          return purge.restore(operationId)
        },
      }),
    },
    async start(): Promise<void> {
      await sessions.startup.waitUntilReady()
      // A failure here is logged and the start goes on, whereas one in the two steps below rejects
      // it.
      await copies.clearUnfinished().catch((error: unknown) => {
        needs.log.error({ err: error }, 'A copy that was not finished could not be cleared away')
      })
      await purge.removeExpired()
      await folderChanges.reconcileRemovedWorktrees()
    },
  }
}
