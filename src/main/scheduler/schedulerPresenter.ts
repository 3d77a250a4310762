/*
 * Turns engine records of automations, runs, figures and events into the shapes that interfaces
 * get, with labels in Spanish or English. Engine statuses go through one table before they are
 * shown or worded, so a status and the label beside it agree. Labels are gathered as lists of
 * parts, from which the empty ones drop out before the rest is joined with commas. Moments are
 * worded in the automation's own timezone, while machine-readable times of runs become ISO
 * strings. Nothing is stored here: the same record, locale and timezone give the same answer.
 */
import {
  AUTOMATION_EVENT_GIT_HEAD_CHANGED,
  AUTOMATION_EVENT_RUN_FINISHED,
  AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED,
  type AutomationEventDescriptor,
  type CronSpecRecord,
  type ExecutionStatus,
  readScheduleOwner,
  readScheduleTarget,
  readWorkflowTarget,
  type ScheduleExecution,
  type ScheduleStats,
  specToSchedule,
} from '@loomdesk/engine-core/automations'
import { withoutUndefined } from '@loomdesk/engine-shared'
import { withoutMark } from '@loomdesk/ipc'
import type {
  Automation,
  AutomationEventType,
  AutomationPolicy,
  AutomationRun,
  AutomationRunStatus,
  AutomationStats,
} from '@loomdesk/ipc/areas/scheduler'

/** "es", or any other for English. */
type Locale = string | undefined

/**
 * Two pairs fall together: `completed` becomes `success`, and `timeout` becomes `failed`. Whoever
 * sees only the public status can't tell a run that took too long from one that broke. The
 * `Record` type makes a new engine status a type error until it has an entry here.
 */
const PUBLIC_STATUS: Record<ExecutionStatus, AutomationRunStatus> = {
  success: 'success',
  completed: 'success',
  aborted: 'aborted',
  running: 'running',
  pending: 'pending',
  failed: 'failed',
  timeout: 'failed',
}

const STATE_LABELS: Record<AutomationRunStatus, { es: string; en: string }> = {
  success: { es: 'correcta', en: 'succeeded' },
  failed: { es: 'fallida', en: 'failed' },
  aborted: { es: 'interrumpida', en: 'stopped' },
  running: { es: 'en curso', en: 'running' },
  pending: { es: 'pendiente', en: 'waiting' },
}

/**
 * Partial on purpose: an event without an entry keeps the description of its own descriptor, even
 * in Spanish.
 */
const SPANISH_EVENTS: Partial<Record<string, string>> = {
  [AUTOMATION_EVENT_RUN_FINISHED]: 'Ha terminado una ejecución de otra automatización.',
  [AUTOMATION_EVENT_WORKSPACE_FILES_CHANGED]: 'Han cambiado archivos del proyecto.',
  [AUTOMATION_EVENT_GIT_HEAD_CHANGED]: 'El proyecto está en otro commit, por ejemplo en uno nuevo.',
}

/** An automation as interfaces show it. */
export function presentSchedulerSchedule(
  record: CronSpecRecord,
  lastExecution: ScheduleExecution | undefined,
  locale: Locale,
): Automation {
  // Fields come from two places: the converted schedule gives the enabled flag, pattern, workspace
  // root and the times of creation and change, and the record gives the rest.
  const schedule = specToSchedule(record)
  const { enabled } = schedule
  const policy = schedulePolicy(record)
  // A paused automation shows no next run, even if its record still holds a time. Both
  // `nextExecution` and the spoken label use this value, so they can't contradict each other.
  const nextRunAt = enabled ? record.nextRunAt : undefined
  const { timezone } = policy
  return withoutUndefined<Automation>({
    scheduleId: record.externalId,
    revision: record.revision,
    name: record.title,
    description: record.description,
    scheduleText: record.scheduleText,
    scheduleLabel: record.scheduleLabel,
    cronPattern: schedule.cronPattern,
    timezone,
    endsAt: record.endsAt,
    eventType: record.eventType,
    owner: readScheduleOwner(record.metadata),
    target: readTarget(record),
    policy,
    enabled,
    problem: record.problem,
    createdAt: schedule.createdAt,
    updatedAt: schedule.updatedAt,
    nextExecution: nextRunAt && {
      at: nextRunAt,
      timezone,
      label: formatMoment(Date.parse(nextRunAt), timezone, locale),
    },
    lastResult: lastExecution && publicStatus(lastExecution.status),
    accessibleLabel: accessibleScheduleLabel(record, policy, enabled, nextRunAt, lastExecution, locale),
    workflow: readWorkflowTarget(record.metadata),
    tools: record.tools,
    webhookEnabled: record.webhookEnabled,
    workspaceRoot: schedule.workspaceRoot,
    providerId: record.providerId,
    modelId: record.modelId,
  } as Automation)
}

/**
 * The timezone comes from the caller, since none is read from the run. A second attempt that
 * failed after 75,000 ms reads like "Run on …, failed, attempt 2, took 1m 15s, error: …".
 */
export function presentSchedulerExecution(
  execution: ScheduleExecution,
  { timezone, locale }: { timezone: string; locale: Locale },
): AutomationRun {
  const { triggeredAt, startedAt, endedAt, durationMs, attempt, errorMessage } = execution
  const isSpanish = locale === 'es'
  const status = publicStatus(execution.status)
  // The label names the trigger time because a run that is still waiting may have no start.
  const moment = formatMoment(triggeredAt, timezone, locale)
  // Each part is a text or something falsy that the filter below removes. A first attempt isn't
  // mentioned. The duration is compared with `undefined`, so a run of 0 ms still says "took 0 ms".
  const parts = [
    isSpanish ? `Ejecución del ${moment}` : `Run on ${moment}`,
    executionStateLabel(status, isSpanish),
    attempt > 1 && (isSpanish ? `intento ${attempt}` : `attempt ${attempt}`),
    durationMs !== undefined && `${isSpanish ? 'duró' : 'took'} ${formatDuration(durationMs, isSpanish)}`,
    errorMessage && `error: ${withoutMark(errorMessage)}`,
  ]
  // One execution id serves as both `runId` and `reportId`. The `error` field carries the message
  // as stored, while the label has it passed through `withoutMark`; an empty message counts as no
  // error in both.
  return withoutUndefined<AutomationRun>({
    runId: execution.executionId,
    scheduleId: execution.scheduleId,
    status,
    triggeredAt: toIso(triggeredAt),
    startedAt: startedAt === undefined ? undefined : toIso(startedAt),
    endedAt: endedAt === undefined ? undefined : toIso(endedAt),
    durationMs,
    attempt,
    error: errorMessage || undefined,
    sessionId: execution.sessionId,
    reportId: execution.executionId,
    tokensUsed: execution.tokensUsed,
    costUsd: execution.costUsd,
    iterations: execution.iterations,
    accessibleLabel: parts.filter(Boolean).join(', '),
  })
}

/**
 * Only `lastFailure` changes shape: the whole execution is reduced to one time, and the other
 * figures pass through as they are.
 */
export function presentSchedulerStats({ lastFailure, ...stats }: ScheduleStats): AutomationStats {
  if (!lastFailure) return stats
  // A failure that has no end is dated by its trigger, so there is a time whenever there is a
  // failure.
  return { ...stats, lastFailureAt: toIso(lastFailure.endedAt ?? lastFailure.triggeredAt) }
}

export function presentEventType(
  { eventType, source, description = '' }: AutomationEventDescriptor,
  locale: Locale,
): AutomationEventType {
  // A locale other than `es`, or an event missing from the Spanish table, falls through to the
  // given description, which is an empty text if the descriptor has none.
  return { eventType, source, description: (locale === 'es' && SPANISH_EVENTS[eventType]) || description }
}

/** What holds for the automation, whatever somebody has once asked for. */
function schedulePolicy(record: CronSpecRecord): AutomationPolicy {
  // The limit is tested against `undefined` rather than for truth, so a limit of 0 is kept.
  // Without a limit the key is absent, because spreading `false` adds nothing.
  const { catchUpLimit } = record
  return {
    timezone: record.timezone,
    dst: record.dstPolicy,
    misfire: record.misfirePolicy,
    catchUp: record.catchUpPolicy,
    ...(catchUpLimit !== undefined && { catchUpLimit }),
    overlap: record.overlapPolicy,
    concurrency: { maxConcurrent: record.maxConcurrent, scope: record.concurrencyScope },
    retry: {
      maxAttempts: record.retryMaxAttempts,
      baseDelayMs: record.retryBaseDelayMs,
      maxDelayMs: record.retryMaxDelayMs,
    },
  }
}

export function publicStatus(status: ExecutionStatus): AutomationRunStatus {
  return PUBLIC_STATUS[status]
}

/** An automation in a sentence that can be spoken. A pattern would be none. */
function accessibleScheduleLabel(
  { title, eventType, scheduleLabel }: CronSpecRecord,
  { timezone }: AutomationPolicy,
  enabled: boolean,
  nextRunAt: string | undefined,
  lastExecution: ScheduleExecution | undefined,
  locale: Locale,
): string {
  const isSpanish = locale === 'es'
  const state = isSpanish ? (enabled ? 'activa' : 'pausada') : enabled ? 'enabled' : 'paused'
  const lastState = lastExecution && executionStateLabel(publicStatus(lastExecution.status), isSpanish)
  const result = lastState && `${isSpanish ? 'último resultado' : 'last result'} ${lastState}`
  // An automation driven by an event has no clock to speak of, so its label ends here, without
  // schedule, timezone or next run: "Tidy up, enabled, on event …, last result failed".
  if (eventType !== undefined) {
    return [title, state, `${isSpanish ? 'por evento' : 'on event'} ${eventType}`, result].filter(Boolean).join(', ')
  }
  // The record holds the next run as text, but the formatter takes milliseconds. Without a next
  // run this stays undefined and the fallback words below are used.
  const next = nextRunAt && formatMoment(Date.parse(nextRunAt), timezone, locale)
  return [
    title,
    state,
    scheduleLabel,
    `${isSpanish ? 'zona' : 'timezone'} ${timezone}`,
    isSpanish ? `próxima ${next ?? 'sin próxima ejecución'}` : `next ${next ?? 'no next execution'}`,
    result,
  ]
    .filter(Boolean)
    .join(', ')
}

function formatDuration(ms: number, isSpanish: boolean): string {
  if (ms < 1000) return `${ms} ms`
  // Rounding comes before the split into minutes, or 59,600 ms would read "60s" instead of "1m
  // 0s". There is no unit above minutes: two hours read "120m 0s".
  const seconds = Math.round(ms / 1000)
  const [minutes, rest] = [Math.floor(seconds / 60), seconds % 60]
  if (minutes === 0) return isSpanish ? `${rest} s` : `${rest}s`
  return isSpanish ? `${minutes} min ${rest} s` : `${minutes}m ${rest}s`
}

function executionStateLabel(state: AutomationRunStatus, isSpanish: boolean): string {
  return STATE_LABELS[state][isSpanish ? 'es' : 'en']
}

export function formatMoment(time: number, timeZone: string, locale: Locale): string {
  const language = locale === 'es' ? 'es' : 'en'
  // The zone is passed explicitly, as `Intl` would otherwise use that of the computer. An invalid
  // time or an unknown zone throws a `RangeError`, which ends the whole presentation.
  return new Intl.DateTimeFormat(language, { dateStyle: 'full', timeStyle: 'short', timeZone }).format(time)
}

function toIso(time: number): string {
  // Expects milliseconds since the epoch; `toISOString` throws on a value that is no valid date.
  return new Date(time).toISOString()
}

/** Answers nothing for an invalid target. The next run fails with the reason. */
function readTarget({ metadata }: CronSpecRecord): Automation['target'] {
  try {
    return readScheduleTarget(metadata)
  } catch {
    // One broken target must not keep the automation from being shown, so the error stops here.
    return undefined
  }
}
