/*
 * Checks which model and which effort a new session gets, with real configuration and logged turns
 * in a folder made for each test. The provider store is shared by the tests, while the stored
 * providers are set anew before each one. A test changes the configuration or logs turns and then
 * asks again, so later expectations build on the earlier steps of the same test.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setConfig } from '../platform/index.ts'
import { ProviderStore } from '../providers/index.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { appendTurn } from '../turns/index.ts'
import { getPreferredModel, getSessionEffort, setSessionEffort } from './index.ts'

let folder: string
const providers = new ProviderStore({ secrets: createMemorySecretStore() })

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'model-choice-'))
  vi.stubEnv('LOOMDESK_DATA_DIR', folder)
  // "work" and "home" share type and models, so a turn that names no account fits both. "local"
  // replaces both fields after the spread and is the only one of its type.
  const provider = { type: 'anthropic', name: 'Claude', models: ['often', 'lately', 'never'] }
  await setConfig('providers', [
    { ...provider, id: 'work' },
    { ...provider, id: 'home' },
    { ...provider, id: 'local', type: 'ollama', models: ['small'] },
  ])
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const pair = (providerId: string, modelId: string) => ({ providerId, modelId })
/**
 * A function, so that each call chooses anew and `toThrow` can call it. The second session never
 * gets a turn.
 */
const choose = () => getPreferredModel(providers, [{ id: 's' }, { id: 'unused' }])

async function logTurns(turns: { provider?: string; model: string; account?: string }[]): Promise<void> {
  for (const [time, turn] of turns.entries()) {
    const counts = { durationMs: 0, tokensIn: 1, tokensOut: 1, messageCount: time }
    // `turn` is spread last, so its own provider replaces "anthropic". The times begin at 0 again
    // with each call.
    await appendTurn('s', { startedAt: time, endedAt: time, provider: 'anthropic', ...counts, ...turn })
  }
}

test('a new session starts with the model that the others used', async () => {
  expect(choose()).toBeUndefined()
  await setConfig('chat.lastModel', pair('home', 'never'))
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
  // Two turns beat the single ones of "small" and "lately". Were the three of "never" counted,
  // that model would win.
  expect(choose()).toMatchObject(pair('home', 'often'))
  await setConfig('models.primaryAgent', { mode: 'most_recent' })
  expect(choose()).toMatchObject(pair('work', 'lately'))
  await logTurns([{ model: 'often', account: 'work' }])
  expect(choose()).toMatchObject(pair('work', 'often'))
})

test('a fixed model counts before all others; once it is gone, the last choice does', async () => {
  await logTurns([{ model: 'often', account: 'home' }])
  await setConfig('chat.lastModel', pair('work', 'lately'))
  await setConfig('models.primaryAgent', { mode: 'fixed', ...pair('local', 'small') })
  expect(choose()).toMatchObject(pair('local', 'small'))
  await setConfig('models.primaryAgent', { mode: 'fixed', ...pair('local', 'removed') })
  // The last choice takes over, not "often", although that has a logged turn: uses are not counted
  // in fixed mode.
  expect(choose()).toMatchObject(pair('work', 'lately'))
  await setConfig('models.primaryAgent', { mode: 'fixed' })
  // A fixed mode without a model is an error, while one whose model is gone is not.
  expect(choose).toThrow('choose the main agent again')
})

test('an effort is remembered for each provider and fitted to the next model', async () => {
  await setConfig('session.effortPreference', 'damaged')
  // Both start from the damaged value and run at once. Each has to read the preferences within its
  // own change, or one would overwrite the other.
  await Promise.all([
    setSessionEffort('work', { thinking: true, reasoningEffort: 'xhigh' }),
    setSessionEffort('home', { thinking: false }),
  ])
  const support = { effortLevels: ['low', 'high', 'max'], canDisableThinking: true }
  // "xhigh" is not offered and becomes "high", not "max".
  expect(getSessionEffort('work', support)).toEqual({ thinking: true, reasoningEffort: 'high' })
  expect(getSessionEffort('home', support)).toEqual({ thinking: false })
  expect(getSessionEffort('other', support)).toBeUndefined()
  expect(getSessionEffort('work', undefined)).toBeUndefined()
})
