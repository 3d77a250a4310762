/*
 * Runs the whole set of services against a pretend model server and checks that limits, tokens and
 * costs land with the right account. Both accounts use the same service and server, so a mix-up
 * would show at once. Sessions are driven through the same channels that interfaces use, and the
 * results are read back through `usage:overview` and `usage:report`. `open()` starts the server
 * and the first run, and a test can end that run and start another on the same data.
 */
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { expect, onTestFinished, test } from 'vitest'
import { startModelServer } from '../../test/support/modelServer/index.ts'
import { openTestBase } from '../../test/support/serviceBase.ts'
import { LOCAL_DEVICE_ID } from './ipc/index.ts'
import { openServices } from './services.ts'

const modelId = 'pretend-large'
const SUMMARY = `## 1. Primary Request and Intent
A greeting.
## 7. Pending Tasks
None that anybody knows of.
## 8. Current Work
The greeting was said.`

/** Two accounts of the same service, which tells them apart by a header. */
async function open() {
  const server = await startModelServer()
  onTestFinished(() => server.close())
  const modelPricing = { [modelId]: { pricing: { input: 1, output: 2 } } }
  const account = { type: 'openai-compatible', baseUrl: server.url, models: [modelId], modelPricing }
  // The monthly limit is entered in billions: 10 is reported as 10,000,000,000 tokens, while 0
  // counts as no limit and is reported as undefined.
  const providers = [
    { ...account, id: 'work', name: 'Work', headers: { 'x-account': 'work' }, monthlyTokenLimitB: 10 },
    { ...account, id: 'home', name: 'Home', headers: { 'x-account': 'home' }, monthlyTokenLimitB: 0 },
  ]
  const base = openTestBase({ settings: { 'metrics.enabled': true, providers } })

  // Every call opens the services anew on the same `base`, so a second call after `end` acts as a
  // restart that finds the files of the first.
  async function start() {
    const host = { version: '0', systemLocale: 'en-US', openExternal: async () => {} }
    const { dispatch, disposers } = await openServices({ base, ...host })
    const end = async () => {
      for (const { dispose } of disposers) await dispose()
    }
    const ask = <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
      dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
    return { ask, end }
  }

  const run = await start()
  /** Has the agent answer in a new session, and answers its id. */
  async function work(providerId: string, text: string): Promise<string> {
    const place = { projectPath: base.root, environmentId: 'local', mode: 'yolo' } as const
    const { id: sessionId } = await run.ask('session:create', { ...place, providerId, modelId })
    // This answers before the turn is over, or the endless answer in the second test would block
    // here. Tests therefore wait with `hasEnded` before they read any numbers.
    await run.ask('session:send', { sessionId, text })
    return sessionId
  }
  const hasEnded = (sessionId: string) =>
    expect
      .poll(() => base.events.some((event) => event.kind === 'session-turn' && event.sessionId === sessionId))
      .toBe(true)
  return { ...run, base, server, start, work, hasEnded }
}

test('each session shows the limits of its own account, also after a restart', async () => {
  const { server, ask, end, start, work, hasEnded } = await open()
  // Requests left out of 100, so "work" has used 92 percent and "home" 10.
  const left: Record<string, string> = { work: '8', home: '90' }
  server.play([
    ({ headers }) => {
      const remaining = left[String(headers['x-account'])] ?? ''
      const limits = { 'x-ratelimit-limit-requests': '100', 'x-ratelimit-remaining-requests': remaining }
      return [{ headers: { ...limits, 'x-ratelimit-reset-requests': '1h' } }, 'Done.']
    },
  ])
  const sessions = [await work('work', 'Go'), await work('home', 'Go')]
  for (const sessionId of sessions) await hasEnded(sessionId)

  const readPercents = async (request: typeof ask) => {
    // The null stands for no session: without an account there are no limits, and the highest
    // percentage is undefined.
    const overviews = await Promise.all(
      [...sessions, null].map((sessionId) => request('usage:overview', { sessionId })),
    )
    return overviews.map(({ maxUsedPercent, limits }) => [maxUsedPercent, limits.map(({ account }) => account)])
  }
  const percents = [
    [92, ['work']],
    [10, ['home']],
    [undefined, []],
  ]
  expect(await readPercents(ask)).toEqual(percents)
  // Limits are saved with a delay of a second. Ending the services writes those that still wait,
  // and without it the new run could find nothing.
  await end()
  expect(await readPercents((await start()).ask)).toEqual(percents)
})

test('the month of each account is what its sessions have cost, with stopped turns and summaries', async () => {
  const { base, server, ask, work, hasEnded } = await open()
  // "wait" first calls a tool and then starts a text that never finishes, so its turn can end only
  // by being stopped. The summary under "*" is there for the compaction, whose request matches
  // neither of the other two.
  server.play({
    greet: ['Hello.'],
    '*': [SUMMARY],
    wait: [{ call: 'run_commands', input: { commands: ['true'] } }, ['Well', { wait: Infinity }]],
  })
  const [greeted, stopped] = [await work('work', 'greet'), await work('home', 'wait')]
  // Stopping earlier could hit the turn before its second answer has begun.
  await expect.poll(() => base.events.some((event) => JSON.stringify(event).includes('Well'))).toBe(true)
  await ask('session:stop', { sessionId: stopped })
  for (const sessionId of [greeted, stopped]) await hasEnded(sessionId)
  const { compacted } = await ask('session:compact', { sessionId: greeted })
  expect(compacted).toBe(true)

  const { providers } = await ask('usage:report')
  // The compaction adds tokens and cost to "work" but no turn, so its count stays at 1.
  expect(providers).toMatchObject([
    { id: 'work', billing: 'local', monthlyTokenLimit: 10_000_000_000, models: [{ model: modelId, turns: 1 }] },
    { id: 'home', billing: 'local', monthlyTokenLimit: undefined, models: [{ model: modelId, turns: 1 }] },
  ])
  for (const [index, sessionId] of [greeted, stopped].entries()) {
    const session = await ask('session:get', { sessionId })
    expect(session?.spentUsd).toBeGreaterThan(0)
    // Both sides add up the same uses separately, so they are compared to within 12 decimal places
    // and not for exact equality.
    expect(providers[index]?.totals.costUsd).toBeCloseTo(session?.spentUsd ?? 0, 12)
  }
  // The overview groups by service and not by account, so the one turn of each account makes a
  // single row with 2.
  const overview = await ask('usage:overview', { sessionId: greeted })
  expect(overview).toMatchObject({
    activeProvider: 'openai-compatible',
    providers: [{ turns: 2 }],
    models: [{ turns: 2 }],
  })
})
