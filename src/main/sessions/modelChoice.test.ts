/*
 * Checks how a new session gets its model and effort. The first three tests use a `ModelChoice`
 * that `beforeEach` builds afresh over a temporary base: they change settings or log turns, then
 * read the choice again, so each step builds on the state the steps before it left. The last test
 * opens the whole agent world and watches a session's stored model change.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { lastModel, primaryAgent } from '@loomdesk/ipc/areas/provider'
import { beforeEach, expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { openTestBase, type TestBase } from '../../../test/support/serviceBase.ts'
import { MODEL } from '../../../test/support/sessionServices.ts'
import { ProviderStore } from '../providers/index.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { TurnLog } from './turnLog.ts'
import { ModelChoice } from './modelChoice.ts'

/**
 * `work` and `home` offer the same models under the same type, so only a turn's `account` can tell
 * them apart.
 */
const provider = { type: 'anthropic', name: 'Claude', models: ['often', 'lately', 'never'] }
const settings = {
  providers: [
    { ...provider, id: 'work' },
    { ...provider, id: 'home' },
    { ...provider, id: 'local', type: 'ollama', models: ['small'] },
  ],
}

let base: TestBase
let turnLog: TurnLog
let choice: ModelChoice
beforeEach(() => {
  base = openTestBase({ settings })
  turnLog = new TurnLog(base)
  choice = new ModelChoice({
    ...base,
    providers: new ProviderStore({ ...base, secrets: createMemorySecretStore() }),
    turnLog,
  })
})

const pair = (providerId: string, modelId: string) => ({ providerId, modelId })
const choose = () => choice.getPreferredModel([{ id: 's' }, { id: 'unused' }])

async function logTurns(turns: { provider?: string; model: string; account?: string }[]): Promise<void> {
  for (const [time, turn] of turns.entries()) {
    const counts = { durationMs: 0, tokensIn: 1, tokensOut: 1, messageCount: time }
    // `turn` is spread last, so its own provider replaces `anthropic`.
    await turnLog.append('s', { startedAt: time, endedAt: time, provider: 'anthropic', ...counts, ...turn })
  }
}

test('a new session starts with the model that the others used', async () => {
  expect(choose()).toBeUndefined()
  await base.config.set(lastModel, pair('home', 'never'))
  expect(choose()).toMatchObject(pair('home', 'never'))

  await logTurns([
    { model: 'often', account: 'home' },
    { model: 'often', account: 'home' },
    // Either account may have been the one, so these count for none.
    { model: 'never' },
    { model: 'never' },
    { model: 'never' },
    { provider: 'ollama', model: 'small' },
    { model: 'lately', account: 'work' },
  ])
  // Two turns put `often` before `small` and `lately` with one each. Had the three turns of
  // `never` counted, that model would have won.
  expect(choose()).toMatchObject(pair('home', 'often'))
  await base.config.set(primaryAgent, { mode: 'most_recent' })
  expect(choose()).toMatchObject(pair('work', 'lately'))
  // Uses are counted per account: `often` now has two turns with `home` and one with `work`, and
  // the latest decides.
  await logTurns([{ model: 'often', account: 'work' }])
  expect(choose()).toMatchObject(pair('work', 'often'))
})

test('a fixed model counts before all others; once it is gone, the last choice does', async () => {
  await logTurns([{ model: 'often', account: 'home' }])
  await base.config.set(lastModel, pair('work', 'lately'))
  await base.config.set(primaryAgent, { mode: 'fixed', ...pair('local', 'small') })
  expect(choose()).toMatchObject(pair('local', 'small'))
  // `local` does not offer `removed`, so the last choice steps in. The logged turn with `home` is
  // not considered, as uses are not counted in fixed mode.
  await base.config.set(primaryAgent, { mode: 'fixed', ...pair('local', 'removed') })
  expect(choose()).toMatchObject(pair('work', 'lately'))
  writeFileSync(
    join(base.dataDir, 'config.json'),
    JSON.stringify({ ...settings, 'models.primaryAgent': { mode: 'fixed' } }),
  )
  expect(choose).toThrow('choose the main agent again')
})

test('an effort is remembered for each provider and fitted to the next model', async () => {
  // Both are saved at once. Each change adds its key to the preferences it is handed, so neither
  // may drop the other.
  await Promise.all([
    choice.rememberEffort('work', { thinking: true, reasoningEffort: 'xhigh' }),
    choice.rememberEffort('home', { thinking: false }),
  ])
  const support = { effortLevels: ['low', 'high', 'max'], canDisableThinking: true }
  // `xhigh` is not among the levels offered and becomes `high`, not `max`.
  expect(choice.getEffort('work', support)).toEqual({ thinking: true, reasoningEffort: 'high' })
  expect(choice.getEffort('home', support)).toEqual({ thinking: false })
  expect(choice.getEffort('other', support)).toBeUndefined()
  expect(choice.getEffort('work', undefined)).toBeUndefined()
})

test('sessions whose model the person hides get another one at once', async () => {
  const { create, invoke } = await openAgentWorld()
  const sessionId = await create()
  await invoke('provider:refreshModels', { id: MODEL.providerId })
  const readModel = async () => (await invoke('session:get', { sessionId }))?.modelId
  const { providerId: id, modelId } = MODEL
  expect(await readModel()).toBe(modelId)
  await invoke('provider:setHiddenModels', { id, hidden: [modelId] })
  // Polled, since the session may change only after the request has been answered.
  await expect.poll(readModel).toBe('pretend-small')
})
