import type { StructuredError } from '@loomdesk/engine-shared'
import { httpStatus, isAuthenticationFailure } from './providerFailure.ts'

/**
 * What an operation is for. "foreground" is a turn that somebody waits for. "auxiliary" work is tried once. A "mutation"
 * changes something, so it is only repeated under a key by which the provider recognises it.
 */
export type Criticality = 'foreground' | 'auxiliary' | 'mutation'

export interface RetryPolicy {
  /** Against one target. */
  maxAttempts: number
  maxAuthRefreshes: number
  /** How often an attempt starts again at once when its connection breaks. */
  maxReconnectsPerAttempt: number
  /** The longest delay before the first retry. It doubles with each further one. */
  baseDelayMs: number
  /** Only a provider that asks for more time gets more. */
  maxDelayMs: number
}

const DEFAULT_POLICIES: Record<Criticality, RetryPolicy> = {
  foreground: {
    maxAttempts: 5,
    maxAuthRefreshes: 1,
    maxReconnectsPerAttempt: 1,
    baseDelayMs: 1_000,
    maxDelayMs: 30_000,
  },
  auxiliary: { maxAttempts: 1, maxAuthRefreshes: 0, maxReconnectsPerAttempt: 0, baseDelayMs: 0, maxDelayMs: 0 },
  mutation: {
    maxAttempts: 3,
    maxAuthRefreshes: 1,
    maxReconnectsPerAttempt: 0,
    baseDelayMs: 1_000,
    maxDelayMs: 30_000,
  },
}

const RETRYABLE_STATUSES: ReadonlySet<number | undefined> = new Set([408, 409, 425, 429, 500, 502, 503, 504, 529])
const RETRYABLE_REASONS: ReadonlySet<string> = new Set(['connection_closed', 'rate_limited', 'timeout', 'unavailable'])

export function resolveRetryPolicy(criticality: Criticality, overrides?: Partial<RetryPolicy>): RetryPolicy {
  const policy = { ...DEFAULT_POLICIES[criticality], ...overrides }
  if (!isCount(policy.maxAttempts, 1)) throw new RangeError('maxAttempts must be at least 1.')
  if (!isCount(policy.maxAuthRefreshes, 0)) throw new RangeError('maxAuthRefreshes must be non-negative.')
  if (!isCount(policy.maxReconnectsPerAttempt, 0)) throw new RangeError('maxReconnectsPerAttempt must be non-negative.')
  if (!isDelay(policy.baseDelayMs) || !isDelay(policy.maxDelayMs)) {
    throw new RangeError('Retry delays must be non-negative.')
  }
  return policy
}

function isCount(value: number, least: number): boolean {
  return Number.isInteger(value) && value >= least
}

function isDelay(value: number): boolean {
  return Number.isFinite(value) && value >= 0
}

/** Whether to try again after the attempt of this number, counted from 1. */
export function isRetryableFailure(
  error: StructuredError,
  criticality: Criticality,
  attempt: number,
  policy: RetryPolicy,
  hasIdempotencyKey: boolean,
): boolean {
  if (criticality === 'auxiliary' || attempt >= policy.maxAttempts) return false
  if (criticality === 'mutation' && !hasIdempotencyKey) return false
  return !isAuthenticationFailure(error) && isPassing(error)
}

/** Whether another model may do better. */
export function canFallback(error: StructuredError, criticality: Criticality, allowFallback: boolean): boolean {
  if (!allowFallback || criticality === 'auxiliary' || isAuthenticationFailure(error)) return false
  return isPassing(error) || error.reasonCode === 'invalid_response'
}

/** Spreads the retries of many clients over the whole delay, so that they do not all come back at once. */
export function computeRetryDelay(
  error: StructuredError,
  retryNumber: number,
  policy: RetryPolicy,
  clock: { random(): number },
): number {
  const longest = Math.min(policy.maxDelayMs, policy.baseDelayMs * 2 ** Math.max(0, retryNumber))
  const share = Math.min(1, Math.max(0, clock.random()))
  return Math.max(Math.floor(longest * share), error.retryAfterMs ?? 0)
}

function isPassing(error: StructuredError): boolean {
  return RETRYABLE_STATUSES.has(httpStatus(error)) || RETRYABLE_REASONS.has(error.reasonCode)
}
