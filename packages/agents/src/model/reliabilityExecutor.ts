import { setTimeout as wait } from 'node:timers/promises'
import { createIdempotencyKey, createStructuredError, raceWithAbort } from '@loomdesk/engine-shared'
import { AuthRefreshCoordinator, type CredentialRefresh } from './authRefreshCoordinator.ts'
import { type CircuitSnapshot, ProviderCircuitBreaker } from './providerCircuitBreaker.ts'
import { isAuthenticationFailure, normalizeProviderError } from './providerFailure.ts'
import { ReliabilityError, type ReliabilityEvent, type ReliabilityTarget } from './reliabilityError.ts'
import {
  canFallback,
  computeRetryDelay,
  type Criticality,
  isRetryableFailure,
  resolveRetryPolicy,
  type RetryPolicy,
} from './retryPolicy.ts'

export interface ReliabilityClock {
  /** Milliseconds since the epoch. */
  now(): number
  /** From 0 up to, but not including, 1. */
  random(): number
  wait(delayMs: number, signal?: AbortSignal): Promise<unknown>
}

export interface ExecutionRequest<Result> {
  criticality: Criticality
  target: ReliabilityTarget
  /** Tried in this order when the target fails for good. */
  fallbackTargets?: readonly ReliabilityTarget[]
  /** What every fallback must be able to do. */
  requiredCapabilities?: readonly string[]
  /** True when absent. */
  allowFallback?: boolean
  policy?: Partial<RetryPolicy>
  /** Lets the provider recognise a repeated change. A "mutation" needs it. */
  idempotencyKey?: string
  signal?: AbortSignal
  operation: (target: ReliabilityTarget) => Promise<Result>
  /** Called when the provider refuses the credentials. The operation has to use the new ones by itself. */
  refreshCredentials?: CredentialRefresh
  /** Whose credentials they are. Without it, one renewal serves everybody who waits for the same provider. */
  credentialsId?: string
  onEvent?: (event: ReliabilityEvent) => void
}

/** Several executors may share what they know of providers, and their renewals of credentials. */
interface ReliabilityExecutorOptions {
  clock?: ReliabilityClock
  circuits?: ProviderCircuitBreaker
  authRefresh?: AuthRefreshCoordinator
}

/** All delays of an operation together. Who would have to wait longer is better told so, and decides. */
const LONGEST_WAIT_MS = 5 * 60_000

const systemClock: ReliabilityClock = {
  now: Date.now,
  // A provider that is overloaded gets some rest between two attempts.
  random: () => (1 + Math.random()) / 2,
  wait: (delayMs, signal) => wait(delayMs, undefined, { signal }),
}

/** Runs operations against model providers, which fail in passing: it tries again and moves on to other models. */
export class ReliabilityExecutor {
  readonly #clock: ReliabilityClock
  readonly #circuits: ProviderCircuitBreaker
  readonly #authRefresh: AuthRefreshCoordinator

  constructor({
    clock = systemClock,
    circuits = new ProviderCircuitBreaker(clock.now),
    authRefresh = new AuthRefreshCoordinator(),
  }: ReliabilityExecutorOptions = {}) {
    this.#clock = clock
    this.#circuits = circuits
    this.#authRefresh = authRefresh
  }

  getCircuit(providerId: string): CircuitSnapshot {
    return this.#circuits.snapshot(providerId)
  }

  /** Answers what the operation answers, or throws a `ReliabilityError` that holds everything that was tried. */
  async execute<Result>(request: ExecutionRequest<Result>): Promise<Result> {
    const { criticality, idempotencyKey, allowFallback = true, fallbackTargets = [] } = request
    const policy = resolveRetryPolicy(criticality, request.policy)
    if (idempotencyKey !== undefined) createIdempotencyKey(idempotencyKey)
    else if (criticality === 'mutation') throw missingIdempotencyKey()

    const events: ReliabilityEvent[] = []
    const emit = (event: ReliabilityEvent) => {
      events.push(event)
      request.onEvent?.(event)
    }
    let failure = createStructuredError('No eligible reliability target.', { scope: 'provider' })
    let cause: unknown
    let previous: ReliabilityTarget | undefined
    for (const target of [request.target, ...fallbackTargets]) {
      const from = previous
      previous = target
      if (from) {
        const rejection = validateFallback(from, target, request.requiredCapabilities)
        if (rejection) {
          emit({ type: 'fallback_rejected', from, to: target, reason: rejection })
          continue
        }
        emit({ type: 'fallback', from, to: target, reason: failure })
      }
      try {
        return await this.#executeTarget(request, target, policy, emit)
      } catch (error) {
        if (error instanceof ReliabilityError) events.push(...error.events)
        failure = normalizeProviderError(error)
        cause = error
        if (request.signal?.aborted || !canFallback(failure, criticality, allowFallback)) break
      }
    }
    throw new ReliabilityError(failure, events, { cause })
  }

  async #executeTarget<Result>(
    request: ExecutionRequest<Result>,
    target: ReliabilityTarget,
    policy: RetryPolicy,
    emit: (event: ReliabilityEvent) => void,
  ): Promise<Result> {
    const { criticality, signal, refreshCredentials } = request
    const { providerId } = target
    const { credentialsId = providerId } = request
    const { maxAttempts } = policy
    const isInTrouble = this.getCircuit(providerId).state === 'open'
    let attempt = 1
    let reconnects = 0
    let authRefreshes = 0
    let waitedMs = 0
    while (true) {
      try {
        const result = await request.operation(target)
        this.#circuits.recordSuccess(providerId)
        return result
      } catch (thrown) {
        if (signal?.aborted) throw thrown
        let error = thrown
        let failure = normalizeProviderError(error)
        if (refreshCredentials && isAuthenticationFailure(failure) && authRefreshes < policy.maxAuthRefreshes) {
          try {
            await this.#authRefresh.refresh(credentialsId, refreshCredentials, signal)
            authRefreshes += 1
            continue
          } catch (refreshError) {
            if (signal?.aborted) throw refreshError
            // The service where people sign in may only be out of reach for a moment.
            error = refreshError
            failure = normalizeProviderError(refreshError)
          }
        }
        // Mostly a connection kept from the last request, which the server has closed meanwhile.
        if (failure.reasonCode === 'connection_closed' && reconnects < policy.maxReconnectsPerAttempt) {
          reconnects += 1
          continue
        }

        const hasKey = request.idempotencyKey !== undefined
        const isRetryable = !isInTrouble && isRetryableFailure(failure, criticality, attempt, policy, hasKey)
        const delayMs = isRetryable ? computeRetryDelay(failure, attempt - 1, policy, this.#clock) : Infinity
        waitedMs += delayMs
        if (waitedMs > LONGEST_WAIT_MS) {
          // A provider that only asks for time is not in trouble, however many sessions it tells so.
          if (failure.recoverable && failure.reasonCode !== 'rate_limited') this.#circuits.recordFailure(providerId)
          throw error
        }
        emit({ type: 'retry_scheduled', attempt: { attempt, maxAttempts, error: failure }, delayMs })
        await raceWithAbort(this.#clock.wait(delayMs, signal), signal)
        attempt += 1
        reconnects = 0
      }
    }
  }
}

/** Answers why the work may not move on to the next target, or nothing when it may. */
function validateFallback(
  from: ReliabilityTarget,
  to: ReliabilityTarget,
  requiredCapabilities: readonly string[] = [],
): string | undefined {
  if (from.effort !== to.effort) return 'fallback changes effort'
  const isCapable = requiredCapabilities.every((capability) => to.capabilities.includes(capability))
  return isCapable ? undefined : 'fallback lacks required capability'
}

function missingIdempotencyKey(): ReliabilityError {
  return new ReliabilityError(
    createStructuredError('Mutation requires an idempotency key.', {
      scope: 'provider',
      reasonCode: 'invalid_input',
      recoverable: false,
      userAction: 'Provide an idempotency key before executing a mutation.',
      safeMetadata: { operationCriticality: 'mutation', retryable: false },
    }),
  )
}
