/*
 * Pins down how model requests and other operations survive provider failures: repeats, delays,
 * fallbacks, circuits and renewals of credentials. A scripted model stands behind the reliability
 * wrapper for the request tests, while the operation tests call the executor directly with
 * functions that throw an HTTP status. Both run on a clock set by hand, so delays are numbers to
 * compare and no test sleeps. The helpers at the end build a new executor per call, which keeps
 * failures counted in one test out of the next; tests about shared knowledge create one executor
 * or coordinator themselves.
 */
import {
  type AgentModel,
  type AgentModelEvent,
  createStructuredError,
  type StructuredError,
} from '@loomdesk/engine-shared'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { ScriptedModel } from '../../../../test/support/scriptedModel.ts'
import {
  AuthRefreshCoordinator,
  computeRetryDelay,
  type ExecutionRequest,
  type ReliabilityClock,
  ReliabilityError,
  type ReliabilityEvent,
  ReliabilityExecutor,
  resolveRetryPolicy,
  wrapAgentModelWithReliability,
} from './index.ts'

const busy: AgentModelEvent = { type: 'finish', reason: 'error', error: 'Overloaded', status: 503 }
/**
 * Fallback targets below are spread from this one, so they keep provider "p" and share its
 * circuit.
 */
const target = { providerId: 'p', modelId: 'm', effort: '', capabilities: ['text'] }

describe('a model request', () => {
  test('is made again while the provider is busy, and the person hears of it once', async () => {
    const model = new ScriptedModel([busy], ['Hello', ' there'])
    const { events, notices } = await ask(model)
    expect(events).toEqual([
      { type: 'text-delta', text: 'Hello' },
      { type: 'text-delta', text: ' there' },
      { type: 'finish', reason: 'stop' },
    ])
    // The first number is the attempt that failed, not the one to come. The delay is already
    // halved by the clock's fixed random value of 0.5.
    expect(notices).toEqual([[1, 5, 500, 'Overloaded']])
  })

  test('is not made again once its answer has begun', async () => {
    // The first event is text, so the stream counts as started and the executor is done with it.
    // The later error finish therefore reaches the reader unchanged instead of causing a retry.
    const model = new ScriptedModel(['Hel', busy])
    const { events, notices } = await ask(model)
    expect(events).toEqual([{ type: 'text-delta', text: 'Hel' }, busy])
    expect(notices).toEqual([])
  })

  // Waits may add up to 300,000 ms. Four waits of 60,000 make 240,000, so all five attempts
  // happen, while one hour exceeds the limit at the first failure. A broken connection gets one
  // immediate reconnect within each attempt, which makes 5 × 2 = 10 requests.
  test.each([
    ['the key is refused', { status: 401 }, 1],
    ['the request is wrong', { status: 400 }, 1],
    ['the provider asks to wait', { status: 429, retryAfterMs: 60_000 }, 5],
    ['the provider asks to wait for an hour', { status: 429, retryAfterMs: 3_600_000 }, 1],
    ['the connection is refused', { error: 'Cannot connect: connect ECONNREFUSED 127.0.0.1:1' }, 5],
    ['the connection breaks', { error: 'fetch failed (ECONNRESET)' }, 10],
  ])('when %s, is made as often as it makes sense', async (_, failure, requests) => {
    // Clears the 503 of `busy`, so that the connection cases are judged by their message alone.
    const finish = { ...busy, status: undefined, ...failure } as const
    const model = new ScriptedModel(...Array.from({ length: 20 }, () => [finish]))
    const { events } = await ask(model)
    expect(events).toMatchObject([finish])
    expect(model.requests).toHaveLength(requests)
  })

  test('ends at once when it is stopped between two attempts', async () => {
    const stop = new AbortController()
    // This wait never settles, so only the race against the abort signal can end the operation.
    const clock = { ...testClock(), wait: () => new Promise(() => {}) }
    const model = new ScriptedModel([busy], ['never'])
    const reliable = wrapAgentModelWithReliability(model, {
      ...target,
      executor: new ReliabilityExecutor({ clock }),
      // The notice is sent just before the wait begins. Aborting in a later turn of the event loop
      // makes the stop fall into the wait itself.
      onRetryAttempt: () => setImmediate(() => stop.abort()),
    })
    const events = await read(reliable, stop.signal)
    expect(events).toMatchObject([{ type: 'finish', reason: 'aborted' }])
    expect(model.requests).toHaveLength(1)
  })
})

describe('an operation', () => {
  test('moves on to the next model that can take its place', async () => {
    const events: ReliabilityEvent[] = []
    const stronger = { ...target, modelId: 'stronger', effort: 'high' }
    const similar = { ...target, modelId: 'similar', effort: 'high' }
    const blind = { ...similar, modelId: 'blind', capabilities: [] }
    const answer = await run({
      fallbackTargets: [stronger, similar, blind],
      requiredCapabilities: ['text'],
      policy: { maxAttempts: 1 },
      operation: async ({ modelId }) => {
        if (modelId === 'm') throw Object.assign(new Error('Broken'), { status: 500 })
        return modelId
      },
      onEvent: (event) => events.push(event),
    })
    expect(answer).toBe('similar')
    // The array must match in length too, so this also shows that no retry was scheduled: with one
    // attempt allowed, the first failure leads straight to the fallbacks.
    expect(events).toMatchObject([
      { type: 'fallback_rejected', from: target, to: stronger, reason: 'fallback changes effort' },
      { type: 'fallback', from: stronger, to: similar, reason: { message: 'Broken' } },
    ])
  })

  // The number counts calls over the target and its fallback together. One call therefore means
  // neither a repeat nor a move to the other model, and none means the request was refused before
  // the operation ran.
  test.each<[string, Partial<ExecutionRequest<string>>, number]>([
    ['whose credentials are refused', { operation: () => failWith(401) }, 1],
    ['that is only auxiliary', { criticality: 'auxiliary' }, 1],
    ['that changes something under a key', { criticality: 'mutation', idempotencyKey: 'k' }, 6],
    ['that changes something without a key', { criticality: 'mutation' }, 0],
  ])('%s is not repeated carelessly', async (_, request, attempts) => {
    let count = 0
    const { operation = () => failWith(503) } = request
    const failure = run({
      ...request,
      fallbackTargets: [{ ...target, modelId: 'other' }],
      operation: (model) => {
        count += 1
        return operation(model)
      },
    })
    await expect(failure).rejects.toBeInstanceOf(ReliabilityError)
    expect(count).toBe(attempts)
  })

  test('is tried with new credentials once', async () => {
    let key = 'old'
    const request = {
      operation: async () => (key === 'new' ? 'done' : failWith(401)),
      refreshCredentials: async () => void (key = 'new'),
    }
    expect(await run(request)).toBe('done')
    // Here the renewal succeeds but the 401 stays. Only `maxAuthRefreshes` ends this, because a
    // renewal uses up no attempt and waits for nothing.
    const useless = run({ ...request, operation: () => failWith(401) })
    await expect(useless).rejects.toMatchObject({ structured: { reasonCode: 'unauthorized' }, cause: { status: 401 } })
  })

  test('is tried once while its provider fails again and again, but not because it asks for time', async () => {
    const clock = testClock()
    const executor = new ReliabilityExecutor({ clock })
    let attempts = 0
    const fail = async (status = 503) => {
      const operation = () => {
        attempts += 1
        return failWith(status)
      }
      await executor.execute({ criticality: 'foreground', target, operation }).catch(() => {})
      return attempts
    }
    // The counts are cumulative. Three operations use five attempts each and open the circuit, so
    // the fourth gets a single one: 15 + 1 = 16.
    expect([await fail(), await fail(), await fail(), await fail()]).toEqual([5, 10, 15, 16])
    expect(executor.getCircuit('p')).toEqual({ state: 'open', consecutiveFailures: 4 })
    // The cool-down has to be strictly shorter than 30,000 ms to count as open, so the circuit
    // closes at exactly this point. The four failures stay on record.
    clock.time += 30_000
    expect(executor.getCircuit('p').state).toBe('closed')
    // With four failures still remembered, one more would open the circuit again and the second
    // operation would stop at 22. Reaching 26 shows that a 429 is not recorded.
    expect([await fail(429), await fail(429), await fail(429)]).toEqual([21, 26, 31])
  })

  test('gets over a few seconds of overload, however many run side by side', async () => {
    vi.useFakeTimers({ now: 0 })
    onTestFinished(() => void vi.useRealTimers())
    const clock = testClock()
    const executor = new ReliabilityExecutor({
      clock: { ...clock, wait: (delayMs) => new Promise((resolve) => setTimeout(resolve, delayMs)) },
    })
    // The executor records a failure only when it gives up on a target, so twenty operations
    // retrying together do not open their shared circuit.
    const answers = Array.from({ length: 20 }, () =>
      executor.execute({
        criticality: 'foreground',
        target,
        // Reads the faked system time, which moves only with the timers. The four waits must reach
        // 3,000 ms together, or the fifth attempt would still fail.
        operation: async () => (Date.now() < 3_000 ? failWith(529) : 'done'),
      }),
    )
    await vi.runAllTimersAsync()
    expect(new Set(await Promise.all(answers))).toEqual(new Set(['done']))
  })
})

test('sessions that need new credentials share one refresh, which outlives the stop of the first', async () => {
  const coordinator = new AuthRefreshCoordinator()
  const { promise: renewed, resolve: renew } = Promise.withResolvers<string>()
  const signals: AbortSignal[] = []
  const refresh = (_: string, signal: AbortSignal) => {
    signals.push(signal)
    return renewed
  }
  const first = new AbortController()
  // All three calls start before the renewal can settle, the first with a signal of its own.
  const results = [first.signal, undefined, undefined].map((signal) => coordinator.refresh('p', refresh, signal))
  await Promise.resolve()
  first.abort(new Error('Stopped'))
  await expect(results[0]).rejects.toThrow('Stopped')
  // The first caller's signal is aborted by now, yet the one handed to the renewal is not: a
  // caller that stops leaves only its own wait.
  expect({ aborted: signals[0]?.aborted, inFlight: coordinator.inFlightCount }).toEqual({ aborted: false, inFlight: 1 })

  renew('token')
  expect(await Promise.all(results.slice(1))).toEqual(['token', 'token'])
  expect({ refreshes: signals.length, inFlight: coordinator.inFlightCount }).toEqual({ refreshes: 1, inFlight: 0 })
})

test('delays double up to their limit, and a provider gets the time that it asks for', () => {
  const policy = resolveRetryPolicy('foreground', { baseDelayMs: 1_000, maxDelayMs: 8_000 })
  const delay = (retryNumber: number, error: Partial<StructuredError> = {}) =>
    computeRetryDelay({ ...createStructuredError('x'), ...error }, retryNumber, policy, { random: () => 0.5 })
  // With 0.5 as the random value, 1,000 becomes 500 and 2,000 becomes 1,000. Retry 5 would double
  // to 32,000, is cut to 8,000 first and then halved to 4,000. The provider's own 30,000 is
  // neither halved nor cut.
  expect([delay(0), delay(1), delay(5), delay(5, { retryAfterMs: 30_000 })]).toEqual([500, 1_000, 4_000, 30_000])
})

// Fractions and infinity are refused as well, with the same messages as numbers that are too
// small.
test.each([
  [{ maxAttempts: 0 }, 'maxAttempts must be at least 1.'],
  [{ maxAttempts: 1.5 }, 'maxAttempts must be at least 1.'],
  [{ maxAuthRefreshes: -1 }, 'maxAuthRefreshes must be non-negative.'],
  [{ maxReconnectsPerAttempt: 0.5 }, 'maxReconnectsPerAttempt must be non-negative.'],
  [{ baseDelayMs: -1 }, 'Retry delays must be non-negative.'],
  [{ maxDelayMs: Infinity }, 'Retry delays must be non-negative.'],
])('the policy %j is refused', (policy, message) => {
  expect(() => resolveRetryPolicy('foreground', policy)).toThrow(message)
})

async function ask(model: ScriptedModel) {
  const notices: unknown[] = []
  const reliable = wrapAgentModelWithReliability(model, {
    ...target,
    executor: new ReliabilityExecutor({ clock: testClock() }),
    onRetryAttempt: (attempt, maxAttempts, delayMs, { message }) =>
      notices.push([attempt, maxAttempts, delayMs, message]),
  })
  return { events: await read(reliable), notices }
}

async function read(model: AgentModel, signal?: AbortSignal): Promise<AgentModelEvent[]> {
  const events: AgentModelEvent[] = []
  for await (const event of model.stream({ messages: [], tools: [], signal })) events.push(event)
  return events
}

/**
 * The request is spread last, so a test overrides just what it is about; otherwise the operation
 * fails with 503.
 */
function run(request: Partial<ExecutionRequest<string>>): Promise<string> {
  const executor = new ReliabilityExecutor({ clock: testClock() })
  return executor.execute({ criticality: 'foreground', target, operation: () => failWith(503), ...request })
}

async function failWith(status: number): Promise<string> {
  throw Object.assign(new Error('No'), { status })
}

/**
 * `now` reads `clock.time` at each call, so a test moves time by assigning to it. Waiting resolves
 * at once and leaves the time as it is. A spread copy keeps reading the time of the original
 * object.
 */
function testClock(): ReliabilityClock & { time: number } {
  const clock = { time: 0, now: () => clock.time, random: () => 0.5, wait: async () => {} }
  return clock
}
