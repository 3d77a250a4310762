/*
 * Follows one call to the vault's tools, from the executors that decide which tools exist to what
 * people are told about it.
 */
import { describeToolCall } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { createDefaultTools, declareBuiltinTool } from './toolFamilies.ts'

test('a vault gives agents the tools that it has the work for, and people hear which command would get a secret', async () => {
  const [run, ...others] = createDefaultTools({ executors: { secretsRun: ({ secrets }) => secrets } })
  expect(others).toEqual([])
  const input = { command: 'deploy', secrets: [{ secret: 'Key', env: null }] }
  // The executor answers its own input, which shows that the null was dropped and the default of
  // `as` filled in.
  expect(await run!.execute(input, { sessionId: 'chat', agentId: 'a', iteration: 1 })).toEqual([
    { secret: 'Key', as: 'env' },
  ])
  const facts = describeToolCall(declareBuiltinTool('secrets_run', '/w'), input)
  expect(facts).toMatchObject({ effects: ['run'], commands: [{ command: 'deploy' }], asks: 'itself' })
})
