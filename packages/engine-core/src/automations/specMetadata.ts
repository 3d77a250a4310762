/*
 * Reads the parts of an automation's free-form metadata that steer its runs: workflow, owner,
 * target and permissions. Each reader walks to its part by way of `readPath`, checks the shape and
 * returns a new object with the known fields alone. They differ in what a malformed part does: a
 * workflow or an owner then counts as absent, while a target or permissions throw. `metadataValue`
 * serves settings that may stand at several depths.
 */
import {
  isFilled,
  isRecord,
  type JsonObject,
  type ScheduleOwner,
  type ScheduleTarget,
  type ScheduleTargetType,
  type WorkflowLink,
} from '@loomdesk/engine-shared'
import type { Words } from './specFields.ts'

const SCHEDULER_TARGET_TYPES: Words<ScheduleTargetType> = {
  'model-session': true,
  'background-job': true,
  maintenance: true,
  notification: true,
}

/** What an automation was allowed to do when it was made. Each run looks whether that still holds. */
export interface SchedulePermissions {
  revision: number
  capabilities: string[]
  policyHash: string
}

/** The workflow that runs in place of the prompt. */
export function readWorkflowTarget(metadata: JsonObject | undefined): WorkflowLink | undefined {
  const workflow = metadata?.['workflow']
  if (!isRecord(workflow)) return undefined
  const { workflowId, version } = workflow
  // Versions count from 1 and have to be numbers; "2" makes the whole link absent.
  if (!isFilled(workflowId) || !isCount(version, 1)) return undefined
  return { workflowId, version }
}

/**
 * Both scope and id are needed. With one of them missing there is no owner, and nothing is thrown.
 */
export function readScheduleOwner(metadata: JsonObject | undefined): ScheduleOwner | undefined {
  const owner = readSchedulerPart(metadata, 'owner')
  if (!isRecord(owner) || !isFilled(owner.scope) || !isFilled(owner.id)) return undefined
  return { scope: owner.scope.trim(), id: owner.id.trim() }
}

/** Throws for one that cannot be meant: the run would do something else than the person wanted. */
export function readScheduleTarget(metadata: JsonObject | undefined): ScheduleTarget | undefined {
  const target = readSchedulerPart(metadata, 'target')
  // Absent and null mean that no target was chosen, which is different from a wrong one.
  if (target === undefined || target === null) return undefined
  if (!isRecord(target)) throw new Error('scheduler target must be an object')
  const { type, id, variant, config } = target
  // Looks at own keys only, so that a type such as "toString" is not taken for a known one.
  if (typeof type !== 'string' || !Object.hasOwn(SCHEDULER_TARGET_TYPES, type)) {
    const known = Object.keys(SCHEDULER_TARGET_TYPES).join(', ')
    throw new Error(`unknown scheduler target type ${JSON.stringify(type)}; known types: ${known}`)
  }
  if (!isFilled(id)) throw new Error('scheduler target requires a non-empty id')
  if (variant !== undefined && !isFilled(variant))
    throw new Error('scheduler target variant must be a non-empty string')
  // The optional fields are left out when absent instead of being set to undefined, so no empty
  // keys appear in the result.
  return {
    type: type as ScheduleTargetType,
    id: id.trim(),
    ...(variant !== undefined && { variant: variant.trim() }),
    ...(config !== undefined && { config }),
  }
}

/**
 * Absent permissions give undefined, but partial ones throw: otherwise a damaged record would look
 * like an automation that never had any.
 */
export function readSchedulePermissions(metadata: JsonObject | undefined): SchedulePermissions | undefined {
  const permissions = readSchedulerPart(metadata, 'permissions')
  if (permissions === undefined || permissions === null) return undefined
  if (!isRecord(permissions)) throw new Error('scheduler permissions must be an object')
  const { revision, capabilities, policyHash } = permissions
  // Revisions may begin at 0, unlike the versions of workflows.
  if (!isCount(revision, 0)) throw new Error('scheduler permissions require an integer revision')
  if (!isTextList(capabilities)) throw new Error('scheduler permissions require a list of capability names')
  if (!isFilled(policyHash)) throw new Error('scheduler permissions require a non-empty policyHash')
  return { revision, capabilities, policyHash: policyHash.trim() }
}

/** Looks for the first path in all places where a policy may stand, then for the next one. */
export function metadataValue(metadata: JsonObject | undefined, ...paths: (readonly string[])[]): unknown {
  const scheduler = readPath(metadata, ['scheduler'])
  // From the most specific place to the most general. For one path, a value in the policy hides
  // the same path in the scheduler and at the root.
  const roots = [readPath(scheduler, ['policy']), scheduler, metadata]
  for (const path of paths) {
    // Only undefined is passed over. A null, false or 0 that stands in the policy is an answer and
    // ends the search.
    const value = roots.map((root) => readPath(root, path)).find((found) => found !== undefined)
    if (value !== undefined) return value
  }
  return undefined
}

function readSchedulerPart(metadata: JsonObject | undefined, part: string): unknown {
  return readPath(metadata, ['scheduler', part])
}

/**
 * A step that is missing, or whose parent is no record, gives undefined, and the remaining steps
 * carry it to the end without throwing. Only own keys are followed, so a path cannot reach into a
 * prototype.
 */
export function readPath(value: unknown, path: readonly string[]): unknown {
  return path.reduce((parent, key) => (isRecord(parent) && Object.hasOwn(parent, key) ? parent[key] : undefined), value)
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string')
}

/**
 * The minimum itself is allowed.
 */
function isCount(value: unknown, minimum: number): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= minimum
}
