/*
 * Keeps the library of workflows and the runs of each session as shared readings over IPC. One
 * kind of event, workflow-run-updated, serves both: it calls onChange of the library, while the
 * run lists take the row from its payload. The actions send a request and leave a failure to
 * tellFailure; they do not touch the lists themselves.
 */
import type { WorkflowRow, WorkflowRunRow } from '@loomdesk/ipc/areas/workflow'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SessionLists, SharedReading, tellFailure, useSessionList } from '../../store/index.ts'

/** Every version of every workflow, the newest of each first. */
export const library = new SharedReading<WorkflowRow[]>({
  read: () => invoke('workflow:list'),
  // A workflow's row carries the time of its last run, so a run can change the library too.
  follow: (onChange) => onEvent(({ kind }) => (kind === 'workflow-run-updated' ? onChange() : undefined)),
})

const sessionRuns = new SessionLists<WorkflowRunRow>({
  read: (sessionId) => invoke('workflow:run:list', { sessionId }),
  pick: (event) => (event.kind === 'workflow-run-updated' ? event.payload : undefined),
  getId: ({ runId }) => runId,
  getSessionId: ({ sessionId }) => sessionId,
})

/** The newest first. */
export function useSessionRuns(sessionId: string): readonly WorkflowRunRow[] {
  // toSorted makes a new array, so the list that the store hands out keeps its order.
  return useSessionList(sessionRuns, sessionId).toSorted((a, b) => b.createdAt - a.createdAt)
}

export const runActions = {
  pause: ({ sessionId, runId }: WorkflowRunRow) =>
    tellFailure(invoke('workflow:run:pause', { sessionId, runId }), i18n.t('workflows.notPaused')),
  stop: ({ sessionId, runId }: WorkflowRunRow) =>
    tellFailure(invoke('workflow:run:stop', { sessionId, runId }), i18n.t('workflows.notStopped')),
  // Sends the request for a run with the runId it already has, and with the run's own version,
  // which need not be the newest.
  resume: ({ sessionId, runId, workflowId, workflowVersion: version }: WorkflowRunRow) =>
    tellFailure(invoke('workflow:run', { sessionId, runId, workflowId, version }), i18n.t('workflows.notStarted')),
}
