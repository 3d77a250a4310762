import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import {
  findPreservedFile,
  preserveCorruptFile,
  readFileStamp,
  readJsonPreservingCorrupt,
  withFileLock,
  writeFileAtomic,
} from '@loomdesk/engine-shared/storage'
import { localizedText } from '@loomdesk/ipc'
import {
  type PlanEdit,
  type PlanItem,
  type PlanRevision,
  PlanRevisionSchema,
  type PlanState,
} from '@loomdesk/ipc/areas/plan'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { applyAgentEdits, applyUserEdits, noteTimes, type PlanOperation, type RejectedPins } from './applyPlanEdits.ts'
import { type PlanExecution, recordExecutions } from './planExecutions.ts'
import { trimHistory } from './planHistory.ts'
import { PlanPictures } from './planPictures.ts'
import { followSharedTasks, type SharedTask } from './sharedTasks.ts'

const CACHED_PLANS = 4

const PLAN_FILE = /^(.+)\.(?:json(?:\.corrupt-\d+)?|pictures)$/

export interface PlanStoreNeeds extends Pick<ServiceBase, 'dataDir' | 'log' | 'now'> {
  /** Told of each change before it is made. When it fails, nothing changes. */
  keepChange?(key: string, revision: PlanRevision, before: readonly PlanItem[]): Promise<void>
  /** Told of tasks that people or agents have finished, once that is on the disk. */
  onTasksDone?(key: string, tasks: readonly PlanItem[]): void
}

interface CachedPlan {
  stamp: string
  revisions: readonly PlanRevision[]
}

/**
 * Keeps each plan in a file of its own, as a list of revisions. Several processes may change one plan: each change is made to
 * what is the latest by then.
 */
export class PlanStore {
  readonly #needs: Omit<PlanStoreNeeds, 'dataDir'>
  readonly #folder: string
  /** The one that was used last stands at the end. */
  readonly #cache = new Map<string, CachedPlan>()

  constructor({ dataDir, ...needs }: PlanStoreNeeds) {
    this.#needs = needs
    this.#folder = join(dataDir, 'plans')
  }

  getPlan(key: string): PlanState {
    return this.#summarize(key, this.#read(key))
  }

  hasPlan(key: string): boolean {
    return existsSync(this.#getPath(key))
  }

  /** The keys of all plans that have files, damaged ones included. */
  listPlans(): string[] {
    if (!existsSync(this.#folder)) return []
    const keys = readdirSync(this.#folder).map((name) => PLAN_FILE.exec(name)?.[1])
    return [...new Set(keys)].filter((key) => key !== undefined)
  }

  /** Oldest first, and with the names of their pictures: all of these together would be too much. */
  getRevisions(key: string): readonly PlanRevision[] {
    return this.#read(key)
  }

  /** What the person has pinned stays as it is, and is named in the answer. */
  async update(
    key: string,
    edits: (items: readonly PlanItem[]) => readonly PlanOperation[],
    reason?: string,
  ): Promise<{ summary: PlanState; rejectedPins: RejectedPins[] }> {
    let rejectedPins: RejectedPins[] = []
    const summary = await this.#append(key, { source: 'agent', reason }, (items) => {
      const result = applyAgentEdits(items, edits(items))
      rejectedPins = result.rejectedPins
      return result.items
    })
    if (rejectedPins.length > 0) this.#needs.log.info({ sessionId: key, rejectedPins }, 'The person keeps these fields')
    return { summary, rejectedPins }
  }

  userEdit(key: string, edits: readonly PlanEdit[], reason?: string): Promise<PlanState> {
    return this.#append(key, { source: 'user', reason }, (items) => applyUserEdits(items, edits))
  }

  /**
   * Notes what a turn has done for its items. What they have used belongs to the latest revision, for it is no change of the
   * plan. A new attempt is one.
   */
  recordExecution(key: string, executions: readonly PlanExecution[]): Promise<PlanState> {
    const record = (items: readonly PlanItem[]) => recordExecutions(items, executions)
    if (executions.some(({ retry }) => retry)) return this.#append(key, { source: 'agent' }, record)
    return withFileLock(this.#getPath(key), () => {
      const revisions = this.#read(key)
      const latest = revisions.at(-1)
      if (!latest) return this.#summarize(key, revisions)
      return this.#write(key, [...revisions.slice(0, -1), { ...latest, items: record(latest.items) }])
    })
  }

  /**
   * Brings the plan to how others have left its tasks, and answers whether that has changed it. `isOutdated` says so when it
   * has changed here since they were read.
   */
  followTasks(key: string, tasks: readonly SharedTask[], isOutdated: () => boolean): Promise<boolean> {
    return withFileLock(this.#getPath(key), () => {
      if (isOutdated()) return false
      const revisions = this.#read(key)
      const known = revisions.at(-1)?.items ?? []
      const items = followSharedTasks(known, tasks)
      if (items !== known)
        this.#write(key, [...revisions, this.#createRevision(key, revisions, items, { source: 'user' })])
      else if (!this.hasPlan(key)) this.#write(key, [])
      return items !== known
    })
  }

  /** Puts an empty plan in the place of a damaged one, whose file stays beside it. A sound plan stays as it is. */
  startAnew(key: string): Promise<PlanState> {
    const path = this.#getPath(key)
    return withFileLock(path, () => {
      try {
        return this.getPlan(key)
      } catch (error) {
        if (!(error instanceof DamagedPlanError)) throw error
        preserveCorruptFile(path)
        return this.#write(key, [])
      }
    })
  }

  /** Deletes a plan with its pictures and the copies of damaged files. */
  async deletePlan(key: string): Promise<void> {
    const path = this.#getPath(key)
    if (!existsSync(this.#folder)) return
    await withFileLock(path, () => {
      const own = [`${key}.json`, `${key}.pictures`]
      const names = readdirSync(this.#folder).filter(
        (name) => own.includes(name) || name.startsWith(`${key}.json.corrupt-`),
      )
      for (const name of names) rmSync(join(this.#folder, name), { recursive: true, force: true })
      this.#cache.delete(key)
    })
  }

  #append(
    key: string,
    occasion: Pick<PlanRevision, 'source' | 'reason'>,
    change: (items: readonly PlanItem[]) => readonly PlanItem[],
  ): Promise<PlanState> {
    return withFileLock(this.#getPath(key), async () => {
      const revisions = this.#read(key)
      const latest = revisions.at(-1)
      const revision = this.#createRevision(key, revisions, change(latest?.items ?? []), occasion)
      await this.#needs.keepChange?.(key, revision, latest?.items ?? [])
      const summary = this.#write(key, [...revisions, revision])
      this.#needs.log.info({ sessionId: key, ...occasion, revision: revision.revision }, 'Plan changed')
      const done = summary.items.filter(
        ({ id, type, status }) =>
          type !== 'milestone' && status === 'done' && latest?.items.find((item) => item.id === id)?.status !== 'done',
      )
      if (done.length > 0) this.#needs.onTasksDone?.(key, done)
      return summary
    })
  }

  #createRevision(
    key: string,
    revisions: readonly PlanRevision[],
    items: readonly PlanItem[],
    { source, reason }: Pick<PlanRevision, 'source' | 'reason'>,
  ): PlanRevision {
    const latest = revisions.at(-1)
    const timestamp = this.#needs.now()
    return {
      revision: latest ? latest.revision + 1 : 0,
      timestamp,
      source,
      ...(reason !== undefined && { reason }),
      items: [...this.#openPictures(key).store(noteTimes(latest?.items ?? [], items, timestamp))],
    }
  }

  #write(key: string, revisions: readonly PlanRevision[]): PlanState {
    const path = this.#getPath(key)
    const trimmed = trimHistory(revisions)
    writeFileAtomic(path, toBytes(trimmed), { mode: 0o600 })
    this.#remember(key, { stamp: readFileStamp(path), revisions: trimmed })
    // What is kept of a damaged plan shows pictures as well.
    if (findPreservedFile(path) === undefined) this.#openPictures(key).removeUnused(trimmed)
    return this.#summarize(key, trimmed)
  }

  #read(key: string): readonly PlanRevision[] {
    const path = this.#getPath(key)
    const stamp = readFileStamp(path)
    const cached = this.#cache.get(key)
    if (cached?.stamp === stamp) {
      this.#remember(key, cached)
      return cached.revisions
    }
    this.#cache.delete(key)
    const revisions = this.#load(key, path)
    if (stamp !== '') this.#remember(key, { stamp, revisions })
    return revisions
  }

  /** Throws for a damaged plan, which would otherwise pass for an empty one and be overwritten. */
  #load(key: string, path: string): readonly PlanRevision[] {
    const reading = readJsonPreservingCorrupt(path)
    if (reading.state === 'missing') {
      const copy = findPreservedFile(path)
      if (copy === undefined) return []
      throw new DamagedPlanError(`Plan file for session "${key}" is damaged (${path})`, copy)
    }
    if (reading.state === 'corrupt') {
      const { error, preservedPath } = reading
      this.#needs.log.error({ err: error, sessionId: key, path, preservedPath }, 'A plan is damaged')
      const message = `Plan file for session "${key}" is not valid JSON (${path}): ${error.message}`
      throw new DamagedPlanError(message, preservedPath ?? path)
    }
    const { success, data } = z.object({ revisions: z.array(z.unknown()) }).safeParse(reading.value)
    if (!success)
      throw new DamagedPlanError(`Plan file for session "${key}" is missing a "revisions" array (${path})`, path)
    for (const [index, revision] of data.revisions.entries()) {
      const { error } = PlanRevisionSchema.safeParse(revision)
      if (!error) continue
      const place = `Plan revision #${index} for session "${key}" is malformed (${path})`
      throw new DamagedPlanError(`${place}: ${z.prettifyError(error)}`, path)
    }
    // Later versions may have added fields, which have to stay.
    return data.revisions as PlanRevision[]
  }

  #remember(key: string, plan: CachedPlan): void {
    this.#cache.delete(key)
    this.#cache.set(key, plan)
    const [oldest] = this.#cache.keys()
    if (oldest !== undefined && this.#cache.size > CACHED_PLANS) this.#cache.delete(oldest)
  }

  /** Callers may keep the items and change them. */
  #summarize(key: string, revisions: readonly PlanRevision[]): PlanState {
    const { revision = 0, items = [] } = revisions.at(-1) ?? {}
    return {
      sessionId: key,
      currentRevision: revision,
      items: structuredClone([...this.#openPictures(key).load(items)]),
      revisionCount: revisions.length,
    }
  }

  #openPictures(key: string): PlanPictures {
    return new PlanPictures(join(this.#folder, `${key}.pictures`))
  }

  #getPath(key: string): string {
    if (key === '') throw new Error('PlanStore requires a non-empty sessionId')
    if (/[/\\]|\.\./.test(key)) throw new Error(`Invalid sessionId for PlanStore: "${key}"`)
    return join(this.#folder, `${key}.json`)
  }
}

/** Revisions never change, and each write repeats all but the newest. As bytes, they are put together in no time. */
const written = new WeakMap<PlanRevision, Buffer>()

function toBytes(revisions: readonly PlanRevision[]): Buffer {
  const parts = revisions.flatMap((revision, index) => {
    const bytes = written.get(revision) ?? Buffer.from(JSON.stringify(revision))
    written.set(revision, bytes)
    return index === 0 ? [bytes] : [COMMA, bytes]
  })
  return Buffer.concat([Buffer.from('{"revisions":['), ...parts, Buffer.from(']}')])
}

const COMMA = Buffer.from(',')

/** Thrown for a damaged plan until the person starts it anew. */
class DamagedPlanError extends Error {
  constructor(message: string, copy: string) {
    const advice = `What it held is kept in ${copy}. The user has to start the plan anew.`
    super(localizedText(`${message}. ${advice}`, 'planFailure.damaged', { path: copy }))
  }
}
