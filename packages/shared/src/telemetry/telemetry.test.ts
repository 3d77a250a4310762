/*
 * Checks what the telemetry helpers let through: error messages and properties after redaction,
 * and the events that the capture functions build. The pure functions are mostly compared with
 * tables of input and output. The other tests pass the recorder from `recordTelemetry` to a helper
 * and then read `events` or `state`, so no real service is needed.
 */
import { expect, test } from 'vitest'
import {
  captureSdkError,
  captureWorkspaceInitialized,
  identifyAccount,
  normalizeSdkError,
  sanitizeTelemetryErrorMessage,
  sanitizeTelemetryProperties,
  type TelemetryEvent,
} from './index.ts'

// The name before a secret stays, followed by `=` whatever separator the message had. The first
// row has an `@` inside the password, so the match has to run to the last one before the host. The
// last row has the word Basic without a credential and must come out unchanged.
test.each([
  ['https://bob:p@ss@host/a', 'https://[redacted]@host/a'],
  ['https://ghp_abc@host/a', 'https://[redacted]@host/a'],
  ['Authorization: Bearer abc.def==', 'Authorization=[redacted] [redacted]'],
  ['authorization=Bearer abc', 'authorization=[redacted] [redacted]'],
  ['authorization: Basic dXNlcjpwYXNz', 'authorization=[redacted] [redacted]'],
  ['Authorization: Digest username="bob", response="abc" failed', 'Authorization=[redacted] [redacted] failed'],
  ['{"Authorization": "Bearer abc", "id": 1}', '{"Authorization"=[redacted], "id": 1}'],
  [String.raw`{\"client_secret\":\"a b\",\"id\":1}`, String.raw`{\"client_secret\"=[redacted],\"id\":1}`],
  ["{ password: 'a \\' b', id: 1 }", '{ password=[redacted], id: 1 }'],
  ['x-api-key = abc&page=2', 'x-api-key=[redacted]&page=2'],
  ['open /home/bob/a.ts', 'open /home/[redacted]/a.ts'],
  ['open /Users/bob/a.ts', 'open /Users/[redacted]/a.ts'],
  ['open C:\\Users\\bob\\a.ts', 'open C:\\Users\\[redacted]\\a.ts'],
  ['Basic authentication is off', 'Basic authentication is off'],
])('of the message %s telemetry learns %s', (message, sanitized) => {
  expect(sanitizeTelemetryErrorMessage(message)).toBe(sanitized)
})

test('properties are bounded and hold no secrets', () => {
  const properties = {
    apiKey: { value: 'x' },
    reasoningTokenCount: 3,
    list: Array(25).fill('x'.repeat(10_000)),
    a: { b: { c: { n: 1, list: [] } } },
  }
  const sanitized = sanitizeTelemetryProperties(properties)

  expect(sanitized).toMatchObject({
    apiKey: '[REDACTED]',
    reasoningTokenCount: 3,
    a: { b: { c: { n: 1, list: '[MAX_DEPTH]' } } },
  })
  expect(sanitized.list).toHaveLength(20)
  // 20 items of 500 characters make about 10,000, where the uncut list would have 250,000.
  expect(JSON.stringify(sanitized).length).toBeLessThan(20_000)
  expect(sanitizeTelemetryProperties(undefined)).toBeUndefined()
})

test.each([
  ['boom', { error_type: 'Error', error_message: 'boom' }],
  [new TypeError('boom'), { error_type: 'TypeError', error_message: 'boom' }],
  [Object.create(null), { error_type: 'Error', error_message: '[object Object]' }],
  [
    { message: 'slow down', code: 'rate_limited', statusCode: 429 },
    { error_type: 'Error', error_message: 'slow down', error_code: 'rate_limited', error_status: 429 },
  ],
])('any thrown value can be reported: %o', (error, fields) => {
  // Strict equality also refuses members that are undefined, so `error_code` and `error_status`
  // must be absent when the thrown value has none.
  expect(normalizeSdkError(error)).toStrictEqual(fields)
})

test('an engine error tells what failed and where', () => {
  const { telemetry, events } = recordTelemetry()
  const report = { component: 'core', operation: 'session.start_rollback', severity: 'warn', handled: true } as const
  captureSdkError(telemetry, { ...report, error: new Error('boom'), context: { sessionId: 's1', token: 'x' } })

  expect(events[0]?.properties).toEqual({
    ...report,
    error_type: 'Error',
    error_message: 'boom',
    context: { sessionId: 's1', token: '[REDACTED]' },
  })
  // Neither a missing service nor a null error may make the reporting itself throw.
  expect(() => captureSdkError(undefined, { ...report, error: null })).not.toThrow()
})

test('a workspace is described by its version control', () => {
  const { telemetry, events } = recordTelemetry()
  captureWorkspaceInitialized(telemetry, { root_count: 2, vcs_types: ['hg'], is_remote_workspace: false })

  expect(events[0]?.properties).toStrictEqual({
    root_count: 2,
    vcs_types: ['hg'],
    is_multi_root: true,
    has_git: false,
    has_mercurial: true,
    is_remote_workspace: false,
  })
})

test('an account without an id changes the common properties only', () => {
  const { telemetry, state } = recordTelemetry()
  identifyAccount(telemetry, { id: ' ', email: 'bob@example.com' })
  // The blank id is kept as a common property but must not reach `setDistinctId`: `state` would
  // then have a `distinctId` and the comparison would fail.
  expect(state).toEqual({ common: expect.objectContaining({ account_id: ' ', account_email: 'bob@example.com' }) })

  identifyAccount(telemetry, { id: 'a1' })
  expect(state.distinctId).toBe('a1')
})

function recordTelemetry() {
  const events: TelemetryEvent[] = []
  const state: { distinctId?: string; common?: unknown } = {}
  const telemetry = {
    capture: (event: TelemetryEvent) => void events.push(event),
    setDistinctId: (id: string) => void (state.distinctId = id),
    updateCommonProperties: (properties: unknown) => void (state.common = properties),
  }
  // `state` is the same object that the callbacks write to, so a test sees later calls through it.
  return { telemetry, events, state }
}
