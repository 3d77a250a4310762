/*
 * Joins the library of workflows, the stored runs and the runner, and returns them with hooks for
 * a session's life and handlers for its channels. A request to run goes from its handler to the
 * runner, which takes the definition from the library and keeps its progress in the run store.
 * Hooks and handlers share these objects, so a pause, an undo and a list all see one state.
 */
import { join } from 'node:path'
import { workflowChannels, type WorkflowRow } from '@loomdesk/ipc/areas/workflow'
import { serve } from '../ipc/index.ts'
import type { openJobs } from '../jobs/index.ts'
import type { World } from '../world/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { WorkflowRunner } from './workflowRunner.ts'
import { toNotice, toRow, WorkflowRunStore } from './workflowRunStore.ts'
import { WorkflowStore } from './workflowStore.ts'
import { createWorkflowTools } from './workflowTool.ts'

interface Needs extends World {
  jobs: Pick<ReturnType<typeof openJobs>, 'service'>
  agents: ConstructorParameters<typeof WorkflowRunner>[0]['agents']
  plans: { goOn(sessionId: string): void }
  requireProjectAccess(projectId: string, surface: string): Promise<void>
  /** The name of an automation that runs this version, which then stays. */
  findUser(workflowId: string, version: number): string | undefined
}

/** Opens what people have written down for agents to do step by step. */
export function openWorkflows({ findUser, jobs, plans, requireProjectAccess, ...needs }: Needs) {
  const { dataDir, log, now, sessions } = needs
  const store = new WorkflowStore({
    path: join(dataDir, 'workflows.json'),
    warn: (facts, message) => log.warn(facts, message),
    findUser,
  })
  // The run store and the runner need each other. This closure looks `runner` up only when called,
  // so no running run may be read before the next statement has finished.
  const runs = new WorkflowRunStore({ jobs: jobs.service, now, isAtWork: (runId) => runner.isAtWork(runId) })
  const runner = new WorkflowRunner({
    ...needs,
    workflows: store,
    runs,
    // By then the runner has dropped the run, so it no longer makes the session busy and the plan
    // can go on.
    onPassed: (sessionId) => plans.goOn(sessionId),
  })
  const withLastStarts = (rows: readonly WorkflowRow[]): WorkflowRow[] => {
    // One query serves all rows. Starts are kept by workflow id, so versions 1 and 2 show the same
    // time, and a workflow without runs gets undefined.
    const starts = runs.readLastStarts()
    return rows.map((row) => ({ ...row, lastRunAt: starts.get(row.id) }))
  }
  // A run of another session, or one that is gone, answers false here before the runner is asked
  // to pause or stop it.
  const isOf = (sessionId: string, runId: string) => runs.get(runId)?.sessionId === sessionId
  const sessionModule: SessionModule = {
    tools: () => createWorkflowTools(runner, store),
    listNotices: (sessionId) => runs.list(sessionId).flatMap((run) => (run.status === 'failed' ? toNotice(run) : [])),
    // Between two steps, nothing else may begin.
    isBusy: (sessionId) => runner.isBusy(sessionId),
    beforeStop: (sessionId) => runner.pauseIn(sessionId),
    // After a stop, the run may go on before all is closed that the stop has ended.
    close: (sessionId, reason) => (reason === 'deleted' ? runner.pauseIn(sessionId) : undefined),
    // Only a paused run loses results; for others the callback answers undefined and nothing is
    // written. With steps ended at 100 and 200 and `since` at 200, only the first is kept.
    onConversationCut(sessionId, _messages, since) {
      for (const { runId } of runs.list(sessionId)) {
        // An undo has removed these steps from the conversation, so they run again.
        runs.change(runId, ({ status, results }) =>
          status === 'paused' ? { results: results.filter(({ endedAt }) => endedAt < since) } : undefined,
        )
      }
    },
    removal: { name: 'workflow_runs', remove: (sessionIds) => runs.removeSessions(sessionIds) },
  }
  return {
    store,
    runner,
    sessionModule,
    channels: serve(workflowChannels, {
      'workflow:list': () => withLastStarts(store.list()),
      'workflow:save': async (input) => withLastStarts(await store.save(input)),
      'workflow:delete': async ({ id, version }) => withLastStarts(await store.delete(id, version)),
      async 'workflow:run'(request) {
        await sessions.startup.waitUntilReady()
        return { runId: runner.begin(request).runId }
      },
      'workflow:run:pause': ({ sessionId, runId }) => isOf(sessionId, runId) && runner.pause(runId),
      'workflow:run:stop': ({ sessionId, runId }) => isOf(sessionId, runId) && runner.stop(runId),
      async 'workflow:run:list'(request) {
        if ('sessionId' in request) return runs.list(request.sessionId).map(toRow)
        await requireProjectAccess(request.projectId, 'Workflow activity')
        const members = sessions.store.records().filter(({ projectId }) => projectId === request.projectId)
        // Runs stay grouped by session and are not merged by time.
        return members.flatMap(({ id }) => runs.list(id).map(toRow))
      },
    }),
  }
}
