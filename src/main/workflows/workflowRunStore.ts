import type { BackgroundJobRecord, BackgroundJobService } from '@loomdesk/engine-core/jobs'
import { listSteps } from '@loomdesk/engine-core/workflows'
import type { WorkflowDefinition, WorkflowStepResult, WorkflowVariables } from '@loomdesk/engine-shared'
import { inTransaction } from '@loomdesk/engine-shared/db'
import { getCurrentProcessIdentity, isProcessOwnerAlive, type ProcessOwner } from '@loomdesk/engine-shared/storage'
import { localizedError } from '@loomdesk/ipc'
import type { SessionNotice } from '@loomdesk/ipc/areas/backgroundJob'
import type { WorkflowRunRow } from '@loomdesk/ipc/areas/workflow'

/** Jobs of other kinds stand beside it, and leave it alone. */
const KIND = 'workflow'

export interface WorkflowRun extends Omit<
  WorkflowRunRow,
  'completedStepIds' | 'name' | 'stepCount' | 'workflowId' | 'workflowVersion'
> {
  /** The version that runs, whatever becomes of it in the library. */
  definition: WorkflowDefinition
  variables: WorkflowVariables
  /** What the finished steps have left, in their order. */
  results: readonly (WorkflowStepResult & { endedAt: number })[]
  /** The process that works it off. */
  owner?: ProcessOwner | undefined
}

interface Needs {
  jobs: Pick<BackgroundJobService, 'store'>
  now(): number
  /** Whether this process works the run off. */
  isAtWork(runId: string): boolean
}

/** The runs of all sessions, in the database of the background jobs. Several processes may change it. */
export class WorkflowRunStore {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  get(runId: string): WorkflowRun | undefined {
    const record = this.#needs.jobs.store.get(runId)
    return record?.kind === KIND ? this.#read(record) : undefined
  }

  /** The newest first. */
  list(sessionId: string): WorkflowRun[] {
    const records = this.#needs.jobs.store.list(sessionId)
    return records.filter(({ kind }) => kind === KIND).map((record) => this.#read(record))
  }

  /** When each workflow has begun last, by its id. */
  readLastStarts(): ReadonlyMap<string, number> {
    const sql = `SELECT json_extract(metadata_json, '$.definition.id') AS id, MAX(created_at) AS at
      FROM background_jobs WHERE kind = ? GROUP BY id`
    const rows = this.#needs.jobs.store.getDb().prepare(sql).all(KIND)
    return new Map(rows.map(({ id, at }) => [String(id), Number(at)]))
  }

  /** Gives the run to this process. Refused while the session has one at work: its steps could begin others for ever. */
  begin(run: WorkflowRun): WorkflowRun {
    return this.#inTransaction(() => {
      const working = this.list(run.sessionId).find(({ status }) => status === 'running')
      if (working) {
        const { name } = working.definition
        throw localizedError(`The workflow "${name}" is at work in this session.`, 'workflows.atWork', { name })
      }
      const owner = { pid: process.pid, processIdentity: getCurrentProcessIdentity() }
      const reasons = { pausedBy: undefined, error: undefined }
      return this.#write({ ...run, ...reasons, status: 'running', owner })
    })
  }

  /** Answers nothing when the run has gone with its session, or `change` has nothing to say. */
  change(runId: string, change: (run: WorkflowRun) => Partial<WorkflowRun> | undefined): WorkflowRun | undefined {
    return this.#inTransaction(() => {
      const run = this.get(runId)
      const fields = run && change(run)
      return fields && this.#write({ ...run, ...fields })
    })
  }

  removeSessions(sessionIds: readonly string[]): void {
    this.#needs.jobs.store.remove(sessionIds.flatMap((id) => this.list(id).map(({ runId }) => runId)))
  }

  #inTransaction<T>(work: () => T): T {
    return inTransaction(this.#needs.jobs.store.getDb(), work)
  }

  #write(run: WorkflowRun): WorkflowRun {
    const written = { ...run, updatedAt: this.#needs.now() }
    this.#needs.jobs.store.upsert(toRecord(written))
    return written
  }

  /** What no living process works off has paused, whatever its last one could still write. */
  #read({ jobId, sessionId, createdAt, metadata }: BackgroundJobRecord): WorkflowRun {
    const run = { ...metadata, runId: jobId, sessionId, createdAt } as WorkflowRun
    if (run.status !== 'running' || this.#isHeld(run)) return run
    return { ...run, status: 'paused', pausedBy: 'closing' }
  }

  #isHeld({ runId, owner }: WorkflowRun): boolean {
    if (!owner || owner.pid === process.pid) return this.#needs.isAtWork(runId)
    return isProcessOwnerAlive(owner)
  }
}

/** What the conversation tells of a run that has failed. Its agent need not know. */
export function toNotice({ runId, updatedAt: at, definition, error }: WorkflowRun): SessionNotice {
  return {
    eventId: `workflow:${runId}`,
    at,
    message: JSON.stringify({ kind: 'workflow', name: definition.name, error }),
  }
}

export function toRow(whole: WorkflowRun): WorkflowRunRow {
  const { definition, results, variables: _, owner: __, ...run } = whole
  const { id: workflowId, version: workflowVersion, name } = definition
  const completedStepIds = results.map(({ stepId }) => stepId)
  return { ...run, workflowId, workflowVersion, name, completedStepIds, stepCount: listSteps(definition).length }
}

function toRecord({ runId: jobId, sessionId, createdAt, ...run }: WorkflowRun): BackgroundJobRecord {
  const isOver = run.status !== 'running' && run.status !== 'paused'
  // The texts of finished runs are not needed to resume them.
  const results = isOver ? run.results.map((result) => ({ ...result, text: '' })) : run.results
  return {
    jobId,
    sessionId,
    name: run.definition.name,
    kind: KIND,
    version: 0,
    status: run.status === 'paused' ? 'queued' : run.status,
    createdAt,
    completionMode: 'notify',
    ...(isOver && { endedAt: run.updatedAt }),
    ...(run.error !== undefined && { error: run.error }),
    metadata: { ...run, results },
  }
}
