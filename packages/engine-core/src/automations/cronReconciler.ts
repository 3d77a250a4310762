import { createHash } from 'node:crypto'
import { basename, relative } from 'node:path'
import { formatError, toSlashes } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { AutomationEventCatalog } from './automationEvents.ts'
import { type CronSpec, type CronSpecRecord, SPEC_DEFAULTS } from './cronRecords.ts'
import { getLocalTimezone } from './cronSchedule.ts'
import { canRun } from './hubSchedule.ts'
import { type CronSpecsLocation, parseSpecFile, readSpecFile, resolveCronSpecsDir, walk } from './specFile.ts'
import type { SqliteCronStore } from './sqliteCronStore.ts'

const TIMING_FIELDS = ['scheduleExpr', 'timezone', 'dstPolicy', 'endsAt'] as const
/** The revision rises with whatever else people see. */
const SHOWN_FIELDS = ['enabled', 'parseStatus', 'problem', 'revision'] as const

interface CronReconcilerOptions {
  store: SqliteCronStore
  specs: CronSpecsLocation
  /** What automations can wait for. */
  eventCatalog?: AutomationEventCatalog
  /** Told of each automation that its file has made, changed or taken away. */
  onSpecChanged?: (change: SpecChange) => void
}

export interface SpecChange {
  scheduleId: string
  operation: 'create' | 'update' | 'delete'
  revision: number
}

/** Brings what the files of automations say into the store. What people change in the application holds until a file changes. */
export class CronReconciler {
  readonly dir: string
  readonly #store: SqliteCronStore
  readonly #eventCatalog: AutomationEventCatalog
  readonly #onSpecChanged: CronReconcilerOptions['onSpecChanged']
  readonly #defaultRoot: string | undefined
  /** What the paths in the store begin with. They outlive a move of the data folder, and tell several folders apart. */
  readonly #prefix: string
  #last: Promise<void> = Promise.resolve()

  constructor({ store, specs, eventCatalog = new AutomationEventCatalog(), onSpecChanged }: CronReconcilerOptions) {
    this.#store = store
    this.#eventCatalog = eventCatalog
    this.#onSpecChanged = onSpecChanged
    this.dir = resolveCronSpecsDir(specs)
    this.#prefix = `${toSlashes(relative(specs.dataDir, this.dir))}/`
    this.#defaultRoot = specs.scope === 'workspace' ? specs.workspaceRoot?.trim() : undefined
  }

  /** Resolves when the store is up to date. A file that says nothing sensible is listed with what is wrong, and never runs. */
  reconcileAll(): Promise<void> {
    // An earlier call may have read what is out of date by now.
    this.#last = this.#last.catch(() => {}).then(() => this.#reconcile())
    return this.#last
  }

  /** Settles when this object no longer uses the store. Failures reach the callers of `reconcileAll`. */
  async waitUntilIdle(): Promise<void> {
    await this.#last.catch(() => {})
  }

  async #reconcile(): Promise<void> {
    const before = this.#readPresent()
    const unreadable: string[] = []
    const paths = await walk(this.dir, unreadable)
    for (const path of paths) await this.#take(path)

    const known = new Set(paths)
    const isGone = ({ removed, sourcePath }: CronSpecRecord) => {
      if (removed || !sourcePath.startsWith(this.#prefix)) return false
      const path = `${this.dir}/${sourcePath.slice(this.#prefix.length)}`
      return !known.has(path) && !unreadable.some((folder) => path.startsWith(`${folder}/`))
    }
    for (const { specId } of this.#store.listFileSpecs().filter(isGone)) {
      this.#store.markSpecRemoved(specId, { fileMissing: true })
    }
    this.#tellChanges(before)
  }

  #tellChanges(before: ReadonlyMap<string, CronSpecRecord>): void {
    const after = this.#readPresent()
    for (const [scheduleId, { revision }] of before) {
      if (!after.has(scheduleId)) this.#onSpecChanged?.({ scheduleId, operation: 'delete', revision })
    }
    for (const [scheduleId, now] of after) {
      const then = before.get(scheduleId)
      const operation = then ? 'update' : 'create'
      const isChanged = !then || SHOWN_FIELDS.some((field) => then[field] !== now[field])
      if (isChanged) this.#onSpecChanged?.({ scheduleId, operation, revision: now.revision })
    }
  }

  #readPresent(): Map<string, CronSpecRecord> {
    const present = this.#store.listFileSpecs().filter(({ removed }) => !removed)
    return new Map(present.map((record) => [record.externalId, record]))
  }

  async #take(path: string): Promise<void> {
    const sourcePath = this.#prefix + path.slice(this.dir.length + 1)
    const externalId = `file_${hash(sourcePath).slice(0, 16)}`
    const source = { externalId, sourcePath }
    let text: string | undefined
    try {
      text = await readSpecFile(path)
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return
      this.#refuse(source, error)
      return
    }
    const stored = this.#store.getSpecByExternalId(externalId)
    if (text === undefined || (stored && this.#isKnown(stored, hash(text)))) return
    const fileHash = hash(text)
    try {
      const spec = parseSpecFile(text, path, {
        workspaceRoot: this.#defaultRoot,
        // A secret that was made for it in the application still counts.
        webhookTokenHash: stored?.metadata?.['webhookTokenHash'],
      })
      if (spec.eventType !== undefined) this.#eventCatalog.assertKnown(spec.eventType)
      // A pattern whose time never comes throws here.
      this.#store.nextRunAtWithin(spec, Date.now())
      this.#accept({ ...source, sourceHash: fileHash, fileHash, spec }, stored)
    } catch (error) {
      this.#refuse({ ...source, fileHash }, error)
    }
  }

  /** Whether the file says what it has said before. An automation comes back with its file. */
  #isKnown(stored: CronSpecRecord, newHash: string): boolean {
    const { specId, removed, fileMissing, fileHash, parseStatus, problem } = stored
    if (fileHash !== newHash) return false
    if (removed && !fileMissing) return true
    if (parseStatus !== 'valid') return false
    if (removed) this.#store.restoreSpec(specId)
    if (removed || problem !== undefined) this.#resume(stored)
    return true
  }

  /** Schedules an automation again. Where its next time cannot be computed, it keeps the reason and does not run. */
  #resume({ specId, nextRunAt }: CronSpecRecord): void {
    try {
      if (nextRunAt === undefined) this.#store.initializeScheduleNextRun(specId)
      else this.#store.setSpecProblem(specId, undefined)
    } catch (error) {
      this.#store.setSpecProblem(specId, formatError(error))
    }
  }

  #accept(
    source: Pick<CronSpecRecord, 'externalId' | 'fileHash' | 'sourceHash' | 'sourcePath'> & { spec: CronSpec },
    stored: CronSpecRecord | undefined,
  ): void {
    const triggerKind = source.spec.eventType === undefined ? 'schedule' : 'event'
    const { record } = this.#store.upsertSpec({ ...source, triggerKind, parseStatus: 'valid' })
    const isRetimed = !stored || !canRun(stored) || TIMING_FIELDS.some((field) => stored[field] !== record[field])
    if (isRetimed) this.#store.initializeScheduleNextRun(record.specId)
  }

  /** Stores what is wrong with a file, and keeps what was known of its automation. */
  #refuse(source: { externalId: string; sourcePath: string; fileHash?: string }, error: unknown): void {
    const problem = formatError(error)
    const stored = this.#store.getSpecByExternalId(source.externalId)
    // The file may be locked for a moment, so the stored automation stays valid.
    if (stored && source.fileHash === undefined) {
      this.#store.setSpecProblem(stored.specId, problem)
      return
    }
    const title = basename(source.sourcePath, '.md')
    this.#store.upsertSpec({
      ...source,
      triggerKind: stored?.triggerKind ?? 'schedule',
      sourceHash: source.fileHash ?? '',
      parseStatus: 'invalid',
      problem,
      spec: stored ?? { ...SPEC_DEFAULTS, title, timezone: getLocalTimezone() },
    })
  }
}

function hash(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
