import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { StoredFile, withFileLock } from '@loomdesk/engine-shared/storage'
import { type PlanItem, PlanItemSchema, type PlanRevision } from '@loomdesk/ipc/areas/plan'
import { type ProjectFailure, ProjectPlanTaskSchema } from '@loomdesk/ipc/areas/project'
import { z } from 'zod'
import { type SharedPlan, type SharedTask, toSharedTasks } from '../plans/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { ProjectService } from './projectService.ts'

/** A plan as it is to be on the account service. */
const UploadSchema = z.object({
  operationId: z.string(),
  projectId: z.string(),
  /** The plan's id. */
  sessionId: z.string(),
  revision: z.int().nonnegative(),
  enqueuedAt: z.int(),
  items: z.array(PlanItemSchema),
  removedTaskIds: z.array(z.string()).optional(),
  /** The tasks as the service has them. What is the same is not sent. */
  base: z
    .array(ProjectPlanTaskSchema.pick({ id: true, title: true, status: true, dependsOn: true, origin: true }))
    .optional(),
  /** The account that may send it. To others, the service would say that there is no such plan. */
  accountId: z.string().optional(),
})
type Upload = z.infer<typeof UploadSchema>

/** An upload as it is stored: a newer version may have more to say of a plan. */
const StoredUpload = z.custom<Upload>((value) => UploadSchema.safeParse(value).success)

interface Needs extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  service: Pick<ProjectService, 'createPlanTask' | 'deletePlanTask' | 'reorderPlanTasks' | 'updatePlanTask'>
  resolveAccountId(): string | undefined
  /** The service has taken the changes of a plan. */
  onSent(projectId: string): void
}

const RETRY_MS = 60_000
/** How long one process waits for another that may be sending a large plan. */
const PATIENCE_MS = 5 * 60_000

/**
 * Brings what changes in the plans of projects to the account service, where others see it. What cannot be sent waits on the
 * disk, each plan as it was changed last.
 */
export class PlanUploads {
  readonly #needs: Needs
  readonly #path: string
  readonly #queue: StoredFile<Upload[]>
  #sending = Promise.resolve()
  #retry: NodeJS.Timeout | undefined
  /** Whether the service keeps the ids of tasks. If not, each attempt would add the same tasks once more. */
  #hasOwnIds = true

  constructor(needs: Needs) {
    this.#needs = needs
    this.#path = join(needs.dataDir, 'plan-sync-queue.json')
    // Each change of a plan sends all that is new in it, so a damaged file costs little.
    this.#queue = new StoredFile(this.#path, {
      schema: z.array(StoredUpload),
      empty: [],
      mode: 0o600,
      onDamage: (damage) => needs.log.error(damage, 'The queue of plans for the account service is damaged'),
    })
  }

  /** Adds a change. Once this resolves, it reaches the service, whatever becomes of this process. */
  async add(place: SharedPlan, { revision, items }: PlanRevision, before: readonly PlanItem[]): Promise<void> {
    const tasks = toSharedTasks(items)
    const isShared = !isDeepStrictEqual(tasks, toSharedTasks(before))
    await this.#queue.change((uploads) => {
      const waiting = uploads.find(({ sessionId }) => sessionId === place.planId)
      if (!waiting && !isShared) return uploads
      const current = new Set(tasks.map(({ id }) => id))
      const earlier = toSharedTasks(waiting?.items ?? before).map(({ id }) => id)
      const upload: Upload = {
        operationId: `${place.planId}:${revision}`,
        projectId: place.projectId,
        sessionId: place.planId,
        revision,
        enqueuedAt: this.#needs.now(),
        items: [...items],
        removedTaskIds: [...new Set([...(waiting?.removedTaskIds ?? []), ...earlier])].filter((id) => !current.has(id)),
        base: waiting ? waiting.base : toSharedTasks(before),
        accountId: this.#needs.resolveAccountId(),
      }
      return [...uploads.filter((other) => other !== waiting), upload]
    })
  }

  isWaiting(planId: string): boolean {
    return this.#queue.read().some(({ sessionId }) => sessionId === planId)
  }

  /** Resolves when all that waits has been tried. What has failed is tried again later. */
  send(): Promise<void> {
    this.#sending = this.#sendAfter(this.#sending)
    return this.#sending
  }

  async removePlan(planId: string): Promise<void> {
    await this.#queue.change((uploads) => uploads.filter(({ sessionId }) => sessionId !== planId))
  }

  /** The plans of a project that wait. They may be in no list of its plans yet. */
  listPlans(projectId: string): string[] {
    return this.#queue.read().flatMap((upload) => (upload.projectId === projectId ? [upload.sessionId] : []))
  }

  listAllPlans(): string[] {
    return this.#queue.read().map(({ sessionId }) => sessionId)
  }

  dispose(): void {
    clearTimeout(this.#retry)
  }

  /** Sends once the earlier call has ended, so that a call after a change covers that change. */
  async #sendAfter(earlier: Promise<void>): Promise<void> {
    await earlier
    if (!existsSync(this.#path)) return
    try {
      await withFileLock(`${this.#path}.sending`, () => this.#sendAll(), { timeoutMs: PATIENCE_MS })
      if (this.#queue.read().length > 0) this.#tryAgainLater()
    } catch (error) {
      this.#needs.log.warn({ err: error }, 'la cola durable de sesiones compartidas sigue pendiente')
      this.#tryAgainLater()
    }
  }

  async #sendAll(): Promise<void> {
    const { log, onSent, resolveAccountId } = this.#needs
    const failed = new Set<string>()
    const isDue = ({ operationId, accountId = resolveAccountId() }: Upload) =>
      !failed.has(operationId) && accountId === resolveAccountId()
    while (this.#hasOwnIds) {
      const upload = this.#queue.read().find(isDue)
      if (!upload) return
      const failure = await this.#send(upload)
      if (failure === 'offline') return
      if (failure !== undefined) {
        log.warn({ planId: upload.sessionId, reason: failure }, 'las tareas del plan quedan en la cola durable')
        failed.add(upload.operationId)
      }
      // There is no such plan any more, or not for this account. It stays on this computer.
      if (failure === undefined || failure === 'not_found') await this.#finish(upload)
      if (failure === undefined) onSent(upload.projectId)
    }
  }

  async #send(upload: Upload): Promise<ProjectFailure | undefined> {
    const { service } = this.#needs
    const { projectId, sessionId: planId, items, removedTaskIds = [], base = [] } = upload
    const place = { projectId, planId }
    for (const taskId of removedTaskIds) {
      const answer = await service.deletePlanTask({ ...place, taskId })
      if (!answer.ok) return answer.error
    }
    const tasks = toSharedTasks(items)
    const known = new Map(base.map((task) => [task.id, task]))
    for (const task of tasks) {
      const failure = await this.#sendTask(place, task, known.get(task.id))
      if (failure !== undefined) return failure
    }
    const taskIds = tasks.map(({ id }) => id)
    const added = taskIds.filter((id) => !known.has(id))
    const order = [...base.map(({ id }) => id).filter((id) => taskIds.includes(id)), ...added]
    if (isDeepStrictEqual(order, taskIds)) return undefined
    const answer = await service.reorderPlanTasks({ ...place, taskIds })
    return answer.ok ? undefined : answer.error
  }

  async #sendTask(place: SharedPlan, task: SharedTask, known?: SharedTask): Promise<ProjectFailure | undefined> {
    const { service, log } = this.#needs
    if (isDeepStrictEqual(task, known)) return undefined
    if (known) {
      const fields = Object.entries(task).filter(
        ([name, value]) => !isDeepStrictEqual(value, known[name as keyof SharedTask]),
      )
      const answer = await service.updatePlanTask({ ...place, taskId: task.id, ...Object.fromEntries(fields) })
      if (answer.ok) return undefined
      // Another member has removed the plan.
      if (answer.error !== 'not_found') return answer.error
    }
    const answer = await service.createPlanTask({ ...place, ...task })
    if (!answer.ok) return answer.error
    if (answer.task.id === task.id) return undefined
    this.#hasOwnIds = false
    log.error(
      { ...place },
      'The account service gives tasks other ids. Plans wait until it is newer and the application starts anew',
    )
    return 'server_error'
  }

  /** The plan may have changed again meanwhile. Then only what is new since is left to be sent. */
  async #finish(sent: Upload): Promise<void> {
    const base = toSharedTasks(sent.items)
    await this.#queue.change((uploads) =>
      uploads.flatMap((upload) => {
        if (upload.sessionId !== sent.sessionId) return upload
        return isDeepStrictEqual(upload, sent) ? [] : { ...upload, base }
      }),
    )
  }

  #tryAgainLater(): void {
    clearTimeout(this.#retry)
    this.#retry = setTimeout(() => void this.send(), RETRY_MS).unref()
  }
}
