/*
 * Brings automation data into the shape that is stored: a nested policy becomes flat columns, and
 * owner, target and workflow link are merged into the metadata. In both cases undefined means not
 * given.
 */
import type { HubScheduleInput } from '@loomdesk/engine-core/automations'
import { isRecord, type JsonObject, withoutUndefined } from '@loomdesk/engine-shared'
import type { AutomationPolicy, ScheduleOwner, ScheduleTarget, WorkflowLink } from '@loomdesk/ipc/areas/scheduler'

/** Brings an input into the form that the store takes. */
export function toScheduleInput({
  policy,
  ...fields
}: Partial<HubScheduleInput> & { policy?: AutomationPolicy | undefined }) {
  // A timezone given directly wins over that of the policy. It is spread last below, after the
  // policy's columns, which in turn override fields of the same name.
  const timezone = fields.timezone ?? policy?.timezone
  return withoutUndefined<Partial<HubScheduleInput>>({ ...fields, ...(policy && policyColumns(policy)), timezone })
}

/**
 * Without `retry` its three columns are undefined, and toScheduleInput drops them.
 */
function policyColumns({ dst, misfire, catchUp, catchUpLimit, overlap, concurrency, retry }: AutomationPolicy) {
  return {
    dst,
    misfire,
    catchUp,
    catchUpLimit,
    overlap,
    concurrencyScope: concurrency.scope,
    maxConcurrent: concurrency.maxConcurrent,
    retryMaxAttempts: retry?.maxAttempts,
    retryBaseDelayMs: retry?.baseDelayMs,
    retryMaxDelayMs: retry?.maxDelayMs,
  }
}

interface Links {
  owner?: ScheduleOwner | undefined
  target?: ScheduleTarget | undefined
  /** Null for one whose prompt says what to do. */
  workflow?: WorkflowLink | null | undefined
}

/** What is not given stays as it is. */
export function schedulerMetadata({ owner, target, workflow }: Links, metadata: JsonObject = {}): JsonObject {
  // `workflow` is taken out of the rest so that null can remove it: undefined keeps the known
  // link, null leaves no key behind.
  const { workflow: known, scheduler, ...others } = metadata
  const link = workflow === undefined ? known : workflow
  return {
    ...others,
    ...(link !== null && link !== undefined && { workflow: link }),
    scheduler: { ...(isRecord(scheduler) ? scheduler : {}), ...withoutUndefined({ owner, target }) },
  }
}
