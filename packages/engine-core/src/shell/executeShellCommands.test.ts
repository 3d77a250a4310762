import type { TelemetryEvent } from '@loomdesk/engine-shared'
import { afterEach, expect, test, vi } from 'vitest'
import { CommandExitError, executeShellCommands, type ShellExecutor } from './index.ts'

afterEach(() => vi.useRealTimers())

test('each command of a call has its own result', async () => {
  vi.useFakeTimers()
  const events: TelemetryEvent[] = []
  const telemetry = { capture: (event: TelemetryEvent) => events.push(event) }
  const context = {
    sessionId: 's',
    agentId: 'a',
    iteration: 2,
    toolCallId: 'call',
    metadata: { telemetry, mode: 'act' },
  }
  const callIds: (string | undefined)[] = []
  const executor: ShellExecutor = async (command, _cwd, { toolCallId }) => {
    callIds.push(toolCallId)
    if (command === 'fail') throw new CommandExitError('Command exited with code 1', 'FAIL: x')
    if (command === 'break') throw new Error('broken')
    // Its executor does not keep the limit.
    if (command === 'hang') return new Promise(() => {})
    return 'done'
  }
  const options = { executor, cwd: '/', context, timeoutMs: 1_000, timeoutSource: 'settings' }
  const results = executeShellCommands(['work', 'hang', 'fail', 'break'], options)
  await vi.runAllTimersAsync()
  expect(await results).toEqual([
    { query: 'work', result: 'done', success: true },
    { query: 'hang', result: '', error: 'Command failed: Command timed out after 1000ms', success: false },
    { query: 'fail', result: 'FAIL: x', error: 'Command exited with code 1', success: false },
    { query: 'break', result: '', error: 'Command failed: broken', success: false },
  ])
  // The outputs that are too long are kept under these ids, and none may take another's place.
  expect(new Set(callIds).size).toBe(4)
  expect(events).toMatchObject([
    {
      event: 'tool.run_commands_timeout',
      properties: { effective_timeout_ms: 1_000, timeout_source: 'settings', command_count: 4, mode: 'act', ulid: 's' },
    },
  ])
})
