import { isRecord } from '../json/index.ts'
import { formatError } from './errorMessage.ts'
import { sanitizeMetadata } from './metadata.ts'
import { REASON_CAUSE, reasonFromUnknown, type ErrorCause, type ErrorReason } from './reasons.ts'

const SCOPES = ['runtime', 'provider', 'tool', 'storage'] as const

const RECOVERABLE_REASONS: ReadonlySet<ErrorReason> = new Set([
  'timeout',
  'unavailable',
  'rate_limited',
  'connection_closed',
])

export type ErrorScope = (typeof SCOPES)[number]

/** A failure as plain data: where, why, and whether trying again can help. */
export interface StructuredError {
  /** The same for every failure of the same scope, cause and reason. */
  errorId: string
  scope: ErrorScope
  /** A later attempt can succeed. */
  recoverable: boolean
  retryAfterMs?: number
  /** What the person can do. */
  userAction?: string
  causeCategory: ErrorCause
  reasonCode: ErrorReason
  /** Bounded and without secrets. */
  safeMetadata: Record<string, unknown>
  message: string
}

/** What the caller knows better than the error says. The metadata need not be safe yet. */
export type StructuredErrorOverrides = Partial<Omit<StructuredError, 'errorId' | 'safeMetadata'>> & {
  safeMetadata?: object | null
}

/** Classifies whatever was thrown. */
export function createStructuredError(error: unknown, overrides: StructuredErrorOverrides = {}): StructuredError {
  const { scope = 'runtime', reasonCode = reasonFromUnknown(error), userAction } = overrides
  const causeCategory = overrides.causeCategory ?? REASON_CAUSE[reasonCode]
  const retryAfterMs = overrides.retryAfterMs ?? (reasonCode === 'rate_limited' ? 1_000 : undefined)
  if (retryAfterMs !== undefined && !(Number.isSafeInteger(retryAfterMs) && retryAfterMs >= 0)) {
    throw new RangeError('retryAfterMs must be a non-negative safe integer.')
  }
  return {
    errorId: `${scope}.${causeCategory}.${reasonCode}`,
    scope,
    recoverable: overrides.recoverable ?? RECOVERABLE_REASONS.has(reasonCode),
    ...(retryAfterMs !== undefined && { retryAfterMs }),
    ...(userAction && { userAction }),
    causeCategory,
    reasonCode,
    safeMetadata: sanitizeMetadata(overrides.safeMetadata ?? {}),
    message: overrides.message ?? formatError(error),
  }
}

/** Rebuilds a structured error that was stored or sent. Only valid fields are taken over. */
export function deserializeStructuredError(input: unknown, scope: ErrorScope = 'runtime'): StructuredError {
  if (!isRecord(input)) return createStructuredError(input, { scope })
  const { recoverable, retryAfterMs, userAction, message, safeMetadata } = input
  return createStructuredError(input, {
    scope: SCOPES.find((known) => known === input.scope) ?? scope,
    reasonCode: isReason(input.reasonCode) ? input.reasonCode : undefined,
    causeCategory: Object.values(REASON_CAUSE).find((known) => known === input.causeCategory),
    recoverable: typeof recoverable === 'boolean' ? recoverable : undefined,
    retryAfterMs: typeof retryAfterMs === 'number' ? retryAfterMs : undefined,
    userAction: typeof userAction === 'string' ? userAction : undefined,
    message: typeof message === 'string' ? message : undefined,
    safeMetadata: typeof safeMetadata === 'object' ? safeMetadata : undefined,
  })
}

function isReason(value: unknown): value is ErrorReason {
  return typeof value === 'string' && Object.hasOwn(REASON_CAUSE, value)
}
