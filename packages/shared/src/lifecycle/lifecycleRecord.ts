import { sanitizeMetadata } from '../errors/index.ts'

/** Who answers for something that lives for a while, such as a job for its output. */
export interface Ownership {
  owner: { kind: string; id: string }
  sessionId?: string
  worktreeId?: string
  deviceId?: string
}

export interface ResourceRevision {
  resourceId: string
  revision: number
}

/** One change of state, such as the end of a job. All of the engine reports it in this form. */
export interface LifecycleRecord {
  state: string
  reasonCode: string
  /** Milliseconds since the epoch. */
  at: number
  owner?: Ownership
  resourceRevision?: ResourceRevision
  idempotencyKey?: string
  cleanupBoundaryId?: string
  metadata?: Record<string, unknown>
}

type LifecycleInput = Partial<LifecycleRecord> & Pick<LifecycleRecord, 'state'>

const MAX_IDENTIFIER = 256

/** The optimistic lock has failed: the resource has changed since the caller read its revision. */
export class RevisionConflictError extends Error {
  override readonly name = 'RevisionConflictError'
  readonly expected: ResourceRevision
  readonly actual: ResourceRevision

  constructor(expected: ResourceRevision, actual: ResourceRevision) {
    super(`Revision conflict for "${actual.resourceId}": expected ${expected.revision}, received ${actual.revision}.`)
    this.expected = expected
    this.actual = actual
  }
}

/** Validates a record and fills in its defaults. Absent fields stay absent. */
export function createLifecycleMetadata(input: LifecycleInput): LifecycleRecord {
  const { state, reasonCode, at = Date.now(), owner, resourceRevision, idempotencyKey, metadata } = input
  const cleanupBoundaryId = input.cleanupBoundaryId?.trim()
  assertTimestamp(at, 'Lifecycle timestamp')
  if (cleanupBoundaryId === '') throw new Error('Cleanup boundary id cannot be empty.')
  return {
    state,
    reasonCode: reasonCode ?? (state === 'failed' ? 'failed' : 'unknown'),
    at,
    ...(owner && { owner: createOwnership(owner.owner, owner) }),
    ...(resourceRevision && { resourceRevision: checkRevision(resourceRevision) }),
    ...(idempotencyKey !== undefined && { idempotencyKey: assertIdentifier(idempotencyKey, 'Idempotency key') }),
    ...(cleanupBoundaryId !== undefined && { cleanupBoundaryId }),
    ...(metadata && { metadata: sanitizeMetadata(metadata) }),
  }
}

export function createOwnership(owner: Ownership['owner'], scope: Omit<Ownership, 'owner'> = {}): Ownership {
  const { sessionId, worktreeId, deviceId } = scope
  return {
    owner: { kind: assertIdentifier(owner.kind, 'Owner kind'), id: assertIdentifier(owner.id, 'Owner id') },
    ...(sessionId !== undefined && { sessionId: assertIdentifier(sessionId, 'Session id') }),
    ...(worktreeId !== undefined && { worktreeId: assertIdentifier(worktreeId, 'Worktree id') }),
    ...(deviceId !== undefined && { deviceId: assertIdentifier(deviceId, 'Device id') }),
  }
}

export function assertTimestamp(at: number, label: string): void {
  if (!Number.isFinite(at) || at < 0) throw new Error(`${label} must be a time in milliseconds.`)
}

function checkRevision({ resourceId, revision }: ResourceRevision): ResourceRevision {
  if (!Number.isSafeInteger(revision) || revision < 0) throw new Error('A revision must be a whole number.')
  return { resourceId: assertIdentifier(resourceId, 'Resource id'), revision }
}

function assertIdentifier(value: unknown, label: string): string {
  const id = typeof value === 'string' ? value.trim() : ''
  if (id === '') throw new Error(`${label} must be a non-empty string.`)
  if (id.includes('\0') || id.length > MAX_IDENTIFIER) {
    throw new Error(`${label} contains an invalid or oversized identifier.`)
  }
  return id
}
