/*
 * Translates between what somebody says of an automation, the CronSpec that is stored, and what
 * the application shows. readSpec checks an input and fills in defaults, toHubInput turns a stored
 * record back into such an input, and specToSchedule and runToExecution make the views. The maker,
 * the working folder, the runtime options and the webhook's token hash have no column of their
 * own, so they travel inside the metadata. hubScheduleMetadata packs them in, and toHubInput and
 * specToSchedule take them out again, so a further field of that sort has to be handled in all
 * three.
 */
import {
  type CatchUpPolicy,
  type ConcurrencyScope,
  type DstPolicy,
  isFilled,
  isRecord,
  type JsonObject,
  type MisfirePolicy,
  type OverlapPolicy,
  withoutUndefined,
} from '@loomdesk/engine-shared'
import { validateCronPattern } from './cronPattern.ts'
import {
  type CronMode,
  type CronRunRecord,
  type CronRunStatus,
  type CronSpec,
  type CronSpecRecord,
  SPEC_DEFAULTS,
} from './cronRecords.ts'
import { getLocalTimezone, validateTimezone } from './cronSchedule.ts'
import {
  normalizeEnum,
  normalizeExtensions,
  normalizeStringList,
  normalizeToolList,
  requirePositiveInt,
  type Words,
} from './specFields.ts'
import { metadataValue } from './specMetadata.ts'

/**
 * What somebody says of an automation, in the application or at the head of a file. It has a pattern or the type of an event,
 * not both. A change of one that exists takes away what it names as null.
 */
export type HubScheduleInput = {
  /**
   * Each field but the name may be left out or be null. The readers below treat both alike, as
   * nothing said.
   */
  [Field in Exclude<keyof ScheduleFields, 'name'>]?: ScheduleFields[Field] | null | undefined
} & { name: string }

/** The fields of a stored automation that are called something else there. */
type RenamedField = 'catchUpPolicy' | 'dstPolicy' | 'misfirePolicy' | 'overlapPolicy' | 'scheduleExpr' | 'title'

/**
 * The renamed fields are left out of the CronSpec and come back under the names used in inputs,
 * such as overlap for overlapPolicy.
 */
interface ScheduleFields extends Omit<CronSpec, RenamedField> {
  name: string
  cronPattern: string
  dst: DstPolicy
  misfire: MisfirePolicy
  catchUp: CatchUpPolicy
  overlap: OverlapPolicy
  /** Who has made it. */
  createdBy: string
  /** Where its runs work. The workspace itself when absent. */
  cwd: string
  runtimeOptions: JsonObject
  webhookEnabled: boolean
  /** Made from the webhook's secret, which is stored nowhere. */
  webhookTokenHash: string
}

/** An automation as the application sees it. Its times are milliseconds since the epoch. */
export interface Schedule {
  scheduleId: string
  revision: number
  name: string
  /** Empty for one that waits for an event. */
  cronPattern: string
  timezone: string
  prompt: string
  workspaceRoot: string
  cwd?: string
  /**
   * Present as soon as either id is known; the other is then an empty text.
   */
  modelSelection?: { providerId: string; modelId: string }
  /**
   * Whether it can run, not the stored flag alone: an enabled automation that did not parse as
   * valid shows as false here.
   */
  enabled: boolean
  mode: CronMode
  systemPrompt?: string
  maxIterations?: number
  timeoutSeconds?: number
  maxParallel: number
  createdAt: number
  updatedAt: number
  nextRunAt?: number
  lastRunAt?: number
  createdBy?: string
  tags?: string[]
  runtimeOptions?: JsonObject
  metadata?: JsonObject
}

export type ExecutionStatus = 'success' | 'completed' | 'aborted' | 'running' | 'pending' | 'failed' | 'timeout'

/** A run as the application sees it. Its times are milliseconds since the epoch. */
export interface ScheduleExecution {
  executionId: string
  scheduleId: string
  sessionId?: string
  /** When it was due. */
  triggeredAt: number
  startedAt?: number
  endedAt?: number
  status: ExecutionStatus
  errorMessage?: string
  attempt: number
  reportPath?: string
  durationMs?: number
  tokensUsed?: number
  costUsd?: number
  iterations?: number
}

const DST_POLICIES: Words<DstPolicy> = { skip: true, 'shift-forward': true, 'run-once': true }
const MISFIRE_POLICIES: Words<MisfirePolicy> = { skip: true, 'run-once': true, 'catch-up': true }
const CATCH_UP_POLICIES: Words<CatchUpPolicy> = { none: true, latest: true, all: true }
const OVERLAP_POLICIES: Words<OverlapPolicy> = { skip: true, replace: true, allow: true, queue: true }
const CONCURRENCY_SCOPES: Words<ConcurrencyScope> = { schedule: true, owner: true }
const MODES: Words<CronMode> = { plan: true, act: true, yolo: true }

/** In an automation's metadata, the store keeps these for what has no column. Nobody else writes them. */
const CREATED_BY = '__hubScheduleCreatedBy'
/**
 * These keys are stored as part of the metadata, so rows already written are found only under the
 * same spelling.
 */
export const CWD = '__hubScheduleCwd'
export const RUNTIME_OPTIONS = '__hubRuntimeOptions'

/**
 * The Record type demands an answer for each stored status, so a new CronRunStatus does not
 * compile until it is given one here.
 */
const EXECUTION_STATUS: Record<CronRunStatus, ExecutionStatus> = {
  queued: 'pending',
  running: 'running',
  done: 'success',
  failed: 'failed',
  cancelled: 'aborted',
}

/** Checks what somebody says of an automation, and fills in what they leave open. */
export function readSpec(input: JsonObject): CronSpec {
  // Comes first because readWord and readCount below fall back on it.
  const metadata = hubScheduleMetadata(input)
  // The field itself wins over the metadata. A null counts as absent here, so with overlap null
  // and a metadata that says queue, the result is still taken from the metadata.
  const readWord = <Word extends string>(field: string, allowed: Words<Word>, ...path: readonly string[]) =>
    normalizeEnum(input[field] ?? metadataValue(metadata, path), allowed, field)
  // Without a path there is no fallback on the metadata. The minimum is 1 unless the caller allows
  // 0, as for delays and cooldowns.
  const readCount = (field: string, minimum = 1, ...path: readonly string[]) =>
    requirePositiveInt(input[field] ?? (path.length > 0 ? metadataValue(metadata, path) : undefined), field, minimum)
  // Blank text counts as absent, so a name of spaces fails the check below. Prompts and
  // descriptions use readText directly and keep their spaces.
  const readName = (field: string) => readText(input, field)?.trim() || undefined

  const title = readName('name')
  if (title === undefined) throw new Error('name is required')
  const scheduleExpr = readName('cronPattern')
  const eventType = readName('eventType')
  // The two sides are equal when both fields are absent or both are there, and either is refused.
  // With a pattern and no event type it compares false with true and passes.
  if ((scheduleExpr === undefined) === (eventType === undefined)) {
    throw new Error('exactly one of cronPattern or eventType is required to create a schedule')
  }
  // The result is not used; a bad pattern can be refused here only by throwing, before anything is
  // stored.
  if (scheduleExpr !== undefined) validateCronPattern(scheduleExpr)
  // A missing time zone is settled now and becomes part of the spec, so later calculations use the
  // stored one.
  const timezone = readName('timezone') ?? getLocalTimezone()
  validateTimezone(timezone)

  // Fields that were left open have to be dropped, not kept as undefined, or they would overwrite
  // the defaults when spread over them. The first field that a reader refuses throws, so no
  // half-checked spec comes out.
  const said = withoutUndefined({
    title,
    description: readText(input, 'description'),
    prompt: readText(input, 'prompt'),
    systemPrompt: readText(input, 'systemPrompt'),
    workspaceRoot: readName('workspaceRoot'),
    environmentId: readName('environmentId'),
    providerId: readName('providerId'),
    modelId: readName('modelId'),
    mode: normalizeEnum(input['mode'], MODES, 'mode'),
    maxIterations: readCount('maxIterations'),
    timeoutSeconds: readCount('timeoutSeconds'),
    maxParallel: readCount('maxParallel'),
    scheduleExpr,
    timezone,
    dstPolicy: readWord('dst', DST_POLICIES, 'dst'),
    endsAt: readTime(input, 'endsAt'),
    scheduleText: readText(input, 'scheduleText'),
    scheduleLabel: readText(input, 'scheduleLabel'),
    eventType,
    eventFilters: readObject(input, 'eventFilters'),
    dedupeWindowSeconds: readCount('dedupeWindowSeconds', 0),
    cooldownSeconds: readCount('cooldownSeconds', 0),
    debounceSeconds: readCount('debounceSeconds', 0),
    misfirePolicy: readWord('misfire', MISFIRE_POLICIES, 'misfire'),
    catchUpPolicy: readWord('catchUp', CATCH_UP_POLICIES, 'catchUp'),
    catchUpLimit: readCount('catchUpLimit', 1, 'catchUpLimit'),
    overlapPolicy: readWord('overlap', OVERLAP_POLICIES, 'overlap'),
    concurrencyScope: readWord('concurrencyScope', CONCURRENCY_SCOPES, 'concurrency', 'scope'),
    maxConcurrent: readCount('maxConcurrent', 1, 'concurrency', 'maxConcurrent'),
    retryMaxAttempts: readCount('retryMaxAttempts', 0, 'retry', 'maxAttempts'),
    retryBaseDelayMs: readCount('retryBaseDelayMs', 0, 'retry', 'baseDelayMs'),
    retryMaxDelayMs: readCount('retryMaxDelayMs', 0, 'retry', 'maxDelayMs'),
    targetIdempotent: readFlag(input, 'targetIdempotent'),
    criticality: readName('criticality'),
    enabled: readFlag(input, 'enabled'),
    tags: normalizeStringList(input['tags']),
    tools: normalizeToolList(input['tools']),
    extensions: normalizeExtensions(input['extensions']),
    notesDirectory: readName('notesDirectory'),
    source: readName('source'),
    metadata,
  } satisfies Partial<CronSpec>)
  // What was said comes last and wins: enabled given as false stays false, while one left out or
  // null takes the default, if there is one.
  return { ...SPEC_DEFAULTS, ...said } as CronSpec
}

/** All that is stored of an automation, as somebody would say it who makes it anew. */
export function toHubInput(record: CronSpecRecord): HubScheduleInput {
  // The renamed fields are picked out so that they do not appear under both names. The rest still
  // holds fields of the store such as specId and revision, which readSpec does not look at.
  const {
    title,
    scheduleExpr,
    dstPolicy,
    misfirePolicy,
    catchUpPolicy,
    overlapPolicy,
    metadata = {},
    ...others
  } = record
  // The packed fields must leave the metadata here. If the runtime options stayed in it, a change
  // that sets runtimeOptions to null would find the old ones again when hubScheduleMetadata
  // spreads the metadata.
  const {
    [CREATED_BY]: createdBy,
    [CWD]: cwd,
    [RUNTIME_OPTIONS]: runtimeOptions,
    webhookEnabled,
    webhookTokenHash,
    ...rest
  } = metadata
  // The order counts: webhookEnabled is also a field of the record, and the value from the
  // metadata replaces it.
  return {
    ...others,
    ...({ createdBy, cwd, runtimeOptions, webhookEnabled, webhookTokenHash } as Partial<HubScheduleInput>),
    name: title,
    cronPattern: scheduleExpr,
    dst: dstPolicy,
    misfire: misfirePolicy,
    catchUp: catchUpPolicy,
    overlap: overlapPolicy,
    metadata: rest,
  }
}

/** Nothing when it would be empty. */
export function hubScheduleMetadata(input: JsonObject): JsonObject | undefined {
  const { createdBy, cwd } = input
  // The fields of their own come after the given metadata and win over the same keys in it. The
  // inner withoutUndefined keeps an absent webhookEnabled from blotting out one that the metadata
  // already holds.
  const metadata = withoutUndefined({
    ...readObject(input, 'metadata'),
    ...(isFilled(createdBy) && { [CREATED_BY]: createdBy }),
    ...(isFilled(cwd) && { [CWD]: cwd }),
    ...withoutUndefined({
      [RUNTIME_OPTIONS]: readObject(input, 'runtimeOptions'),
      webhookEnabled: readFlag(input, 'webhookEnabled'),
      webhookTokenHash: readText(input, 'webhookTokenHash'),
    }),
  })
  return Object.keys(metadata).length > 0 ? metadata : undefined
}

/**
 * The application knows an automation by its externalId; the store's own specId is not shown.
 */
export function specToSchedule(record: CronSpecRecord): Schedule {
  const { metadata = {}, providerId, modelId, mode } = record
  // The packed keys are shown as fields of their own, or not at all, and so are kept out of the
  // visible metadata. Their values may be of any JSON type, hence the type checks below.
  const { [CREATED_BY]: createdBy, [CWD]: cwd, [RUNTIME_OPTIONS]: runtimeOptions, ...others } = metadata
  // Whoever has it can call the webhook.
  const { webhookTokenHash: _, ...visible } = others
  return withoutUndefined<Schedule>({
    scheduleId: record.externalId,
    revision: record.revision,
    name: record.title,
    cronPattern: record.scheduleExpr ?? '',
    timezone: record.timezone,
    prompt: record.prompt ?? '',
    workspaceRoot: record.workspaceRoot ?? '',
    cwd: typeof cwd === 'string' ? cwd : undefined,
    modelSelection: providerId || modelId ? { providerId: providerId ?? '', modelId: modelId ?? '' } : undefined,
    enabled: canRun(record),
    mode: mode ?? 'act',
    systemPrompt: record.systemPrompt,
    maxIterations: record.maxIterations,
    timeoutSeconds: record.timeoutSeconds,
    maxParallel: record.maxParallel ?? 1,
    createdAt: Date.parse(record.createdAt),
    updatedAt: Date.parse(record.updatedAt),
    nextRunAt: toMilliseconds(record.nextRunAt),
    lastRunAt: toMilliseconds(record.lastRunAt),
    createdBy: typeof createdBy === 'string' ? createdBy : undefined,
    tags: record.tags,
    runtimeOptions: isRecord(runtimeOptions) ? runtimeOptions : undefined,
    metadata: Object.keys(visible).length > 0 ? visible : undefined,
  })
}

/**
 * The caller passes the scheduleId because a run knows only the specId. A run without a scheduled
 * time counts as triggered when it was created, and it has a duration only once both ends are
 * known: from 1000 to 4500 makes 3500.
 */
export function runToExecution(run: CronRunRecord, scheduleId: string): ScheduleExecution {
  const startedAt = toMilliseconds(run.startedAt)
  const endedAt = toMilliseconds(run.completedAt)
  return withoutUndefined<ScheduleExecution>({
    executionId: run.runId,
    scheduleId,
    sessionId: run.sessionId,
    triggeredAt: Date.parse(run.scheduledFor ?? run.createdAt),
    startedAt,
    endedAt,
    status: EXECUTION_STATUS[run.status],
    errorMessage: run.error,
    attempt: run.attempt,
    reportPath: run.reportPath,
    durationMs: startedAt === undefined || endedAt === undefined ? undefined : endedAt - startedAt,
    tokensUsed: run.tokensUsed,
    costUsd: run.costUsd,
    iterations: run.iterations,
  })
}

/**
 * The same condition as CAN_RUN in cronSpecStore.ts, which selects in SQL what may start. Both
 * have to change together, or the application shows something else than what runs.
 */
export function canRun({ enabled, removed, parseStatus }: CronSpecRecord): boolean {
  return enabled && !removed && parseStatus === 'valid'
}

/**
 * Null becomes undefined, so it passes as nothing said, while any other value that is not text
 * throws with the name of its field. Empty text is returned as it is.
 */
function readText(input: JsonObject, field: string): string | undefined {
  const value = input[field] ?? undefined
  if (value !== undefined && typeof value !== 'string') throw new Error(`${field} must be text`)
  return value
}

/**
 * Nothing is converted: the text "true" or the number 1 is refused.
 */
function readFlag(input: JsonObject, field: string): boolean | undefined {
  const value = input[field] ?? undefined
  if (value !== undefined && typeof value !== 'boolean') throw new Error(`${field} must be true or false`)
  return value
}

function readObject(input: JsonObject, field: string): JsonObject | undefined {
  const value = input[field] ?? undefined
  if (value !== undefined && !isRecord(value)) throw new Error(`${field} must be an object`)
  return value
}

/** A date alone would end on another day in other time zones. */
function readTime(input: JsonObject, field: string): string | undefined {
  // Blank text means no end, not a mistake.
  const text = readText(input, field)?.trim()
  if (!text) return undefined
  // Text without a T and an offset at its end becomes NaN without being parsed, so that it meets
  // the same error as an impossible date. That refuses 2026-12-31, and also 2026-12-31T18:00:00,
  // which would depend on the zone of the process.
  const time = /T.*(?:Z|[+-]\d\d:?\d\d)$/i.test(text) ? Date.parse(text) : Number.NaN
  if (Number.isNaN(time)) throw new Error(`${field} must be a time with its offset, such as 2026-12-31T18:00:00+01:00`)
  // Always written in UTC: 18:00 at +01:00 becomes 17:00 with a Z. Two ways to write the same
  // moment are therefore stored alike, and the store does not take one for a change that needs a
  // new revision.
  return new Date(time).toISOString()
}

/**
 * Passes on an absent time as absent, where Date.parse would make NaN of it.
 */
function toMilliseconds(time: string | undefined): number | undefined {
  return time === undefined ? undefined : Date.parse(time)
}
