/*
 * Runs the settings manager against real files, with a new folder for each test. The settings file
 * lies in a subfolder, while the legacy files go directly into the data folder, where the
 * migration looks for them. Registered providers live in module state that is not reset between
 * the tests, so what one test registers can still be there in the next.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { getModelsForProvider, getProviderCollectionSync } from '../providers/index.ts'
import { registerCustomProvider } from './customProviders.ts'
import { ProviderSettingsManager } from './index.ts'

let dataDir: string
let filePath: string

beforeEach(() => {
  dataDir = useFolder()
  filePath = join(dataDir, 'settings', 'providers.json')
})

/**
 * A second manager on the same file plays the part of a later program start. Opening alone has to
 * load the models file, as a test below looks at the registry without a read in between.
 */
const open = () => new ProviderSettingsManager({ filePath })

function write(path: string, value: unknown) {
  mkdirSync(dirname(path), { recursive: true })
  // A text is written as it is, which lets a test store damaged JSON.
  writeFileSync(path, typeof value === 'string' ? value : JSON.stringify(value))
}

/**
 * Goes past the manager, to see the fields on disk that it might not return.
 */
const readStored = () => JSON.parse(readFileSync(filePath, 'utf8')) as unknown

test('what people choose is kept for each provider, and only for themselves', () => {
  const manager = open()
  expect(manager.read()).toEqual({ providers: {} })
  // A leftover temporary file next to the settings, which the next save has to clear away.
  const halfWritten = `${filePath}.999999999.${randomUUID()}.tmp`
  write(halfWritten, 'What a program that was killed has left.')
  manager.saveProviderSettings({ provider: 'anthropic', apiKey: 'k', model: 'm' })
  expect(existsSync(halfWritten)).toBe(false)
  // Without this option gemini would become the last used provider, and the expectation below
  // would fail.
  manager.saveProviderSettings({ provider: 'gemini', reasoning: { effort: 'max' } }, { setLastUsed: false })
  manager.saveProviderSettings({ provider: 'anthropic', apiKey: 'new' }, { tokenSource: 'oauth' })
  // A save replaces the provider's settings, so the model 'm' from the first save is gone. The
  // token source is different: it stays 'oauth' when a save names none.
  manager.saveProviderSettings({ provider: 'anthropic', apiKey: 'newer' })
  // The mask removes the bits for the file type. What remains says that only the owner may read
  // and write.
  expect(statSync(filePath).mode & 0o777).toBe(0o600)
  expect(open().read()).toMatchObject({
    lastUsedProvider: 'anthropic',
    providers: { anthropic: { tokenSource: 'oauth' }, gemini: { tokenSource: 'manual' } },
  })
  expect(manager.getProviderSettings('anthropic')).toEqual({ provider: 'anthropic', apiKey: 'newer' })
  // Every plain object inherits a member of this name, so the lookup has to look at own keys only.
  expect(manager.getProviderSettings('constructor')).toBeUndefined()

  // A rejected save must leave the file unchanged to the last character.
  const before = readFileSync(filePath, 'utf8')
  expect(() => manager.saveProviderSettings({ provider: 'gemini', reasoning: { budgetTokens: -1 } })).toThrow('budget')
  expect(() => manager.saveProviderSettings({ provider: ' ' })).toThrow('provider')
  expect(readFileSync(filePath, 'utf8')).toBe(before)
})

test('what a newer version has added stays, and what an older one lacks is filled in', () => {
  // The effort 'beyond' and the token source 'ring' below are values this version does not know,
  // and `taste`, `colour` and `theme` are unknown fields at three different depths.
  const settings = { provider: 'p', reasoning: { effort: 'beyond' }, taste: 'sweet' }
  const stored = { providers: { p: { settings, updatedAt: '', tokenSource: 'ring', colour: 'red' } }, theme: 'dark' }
  write(filePath, stored)
  const manager = open()
  // Saving another provider writes the whole file again, and `p` has to come through with its
  // unknown parts.
  manager.saveProviderSettings({ provider: 'q' }, { setLastUsed: false })
  expect(readStored()).toMatchObject(stored)
  // The spread carries `taste` along. `colour` lies outside the settings, so the manager has to
  // keep it by itself.
  manager.saveProviderSettings({ ...manager.getProviderSettings('p'), provider: 'p', reasoning: { effort: 'low' } })
  expect(readStored()).toMatchObject({ providers: { p: { settings: { taste: 'sweet' }, colour: 'red' } } })
  // This entry lacks a token source, which has to be read as 'manual'.
  write(filePath, { providers: { p: { settings, updatedAt: '' } } })
  expect(manager.read().providers.p?.tokenSource).toBe('manual')
})

// The first text is no JSON at all; the second is valid JSON but not an object. Both count as
// damage.
test.each(['{"providers', '[]'])('a damaged file is kept, and named: %s', (text) => {
  write(filePath, text)
  const manager = open()
  const message = `Could not read the provider credentials file at ${filePath}. The original file was preserved at ${filePath}.corrupt-0.`
  expect(manager.readError?.message).toBe(message)
  expect(readFileSync(`${filePath}.corrupt-0`, 'utf8')).toBe(text)
  // After the damaged file is set aside, the manager works on with empty settings.
  expect(manager.read()).toEqual({ providers: {} })
})

test('people add providers and models in the models file, and choose them in the settings', async () => {
  // Covers the fallbacks for models: `a` lists no capabilities and takes the provider's, `b` has a
  // blank id and takes its key, and the model under the blank key has to vanish.
  const custom = {
    provider: { baseUrl: 'https://mine.example', protocol: 'anthropic', capabilities: ['vision', 'tools'] },
    models: { a: { contextWindow: 5 }, b: { id: ' ', supportsReasoning: true }, ' ': {} },
  }
  // The entry `broken` must not harm its neighbours, and the one for anthropic has no address, so
  // it only adds a model.
  write(join(dirname(filePath), 'models.json'), {
    version: 1,
    providers: { 'my-server': custom, broken: 7, anthropic: { models: { extra: {} } } },
  })
  const manager = open()
  // 'vision' reaches the models as 'images' and 'files' but is no capability of a provider, which
  // leaves 'tools' there. The default model is `a`, the first one listed.
  expect(getProviderCollectionSync('my-server')).toEqual({
    provider: {
      id: 'my-server',
      name: 'My Server',
      protocol: 'anthropic',
      client: 'anthropic',
      baseUrl: 'https://mine.example',
      defaultModelId: 'a',
      capabilities: ['tools'],
      source: 'file',
    },
    models: {
      a: { id: 'a', name: 'a', contextWindow: 5, capabilities: ['tools', 'images', 'files'], status: 'active' },
      b: { id: 'b', name: 'b', capabilities: ['tools', 'images', 'files', 'reasoning'], status: 'active' },
    },
  })
  expect(await getModelsForProvider('anthropic')).toHaveProperty('extra')

  // Three cases follow: a provider from the file that moves, a built-in one whose registration
  // stays although an address is given, and one without an address, which is not registered.
  manager.saveProviderSettings({ provider: 'my-server', baseUrl: 'https://moved.example', model: 'c' })
  manager.saveProviderSettings({ provider: 'anthropic', baseUrl: 'https://proxy.example', model: 'c' })
  manager.saveProviderSettings({ provider: 'without-address', model: 'c' })
  manager.read()
  const { provider, models } = getProviderCollectionSync('my-server') ?? {}
  // The settings name no protocol, so the client from the models file still applies.
  expect(provider).toMatchObject({ baseUrl: 'https://moved.example', defaultModelId: 'c', client: 'anthropic' })
  expect(Object.keys(models ?? {})).toEqual(['a', 'b', 'c'])
  expect(getProviderCollectionSync('anthropic')?.provider.source).toBe('system')
  expect(getProviderCollectionSync('without-address')).toBeUndefined()

  // With neither models nor a protocol given, both fallbacks have to appear.
  registerCustomProvider('empty', { provider: { baseUrl: 'http://localhost' } })
  expect(getProviderCollectionSync('empty')?.provider).toMatchObject({
    defaultModelId: 'default',
    protocol: 'openai-chat',
  })
})

test('what an earlier version has stored is taken over once', async () => {
  const codex = { access_token: 'access', refresh_token: 'refresh', accountId: 'account' }
  // The expiry is in seconds here and is expected in milliseconds below.
  const tarvo = { idToken: 'id', refreshToken: 'next', expiresAt: 1_700_000_000, userInfo: { id: 'me' } }
  write(join(dataDir, 'secrets.json'), {
    openAiApiKey: 'own-key',
    geminiApiKey: 'g',
    'openai-codex-oauth-credentials': JSON.stringify(codex),
    'tarvo-oauth-credentials': JSON.stringify(tarvo),
  })
  // The address turns the old 'openai' into 'openai-compatible'. The effort in capitals is no
  // accepted level, so only the budget of 2048 remains of the reasoning.
  write(join(dataDir, 'globalState.json'), {
    actModeApiProvider: 'openai',
    planModeApiProvider: 'anthropic',
    planModeApiModelId: 'claude-x',
    actModeOpenAiModelId: ' llama ',
    openAiBaseUrl: 'http://localhost:1/v1',
    actModeThinkingBudgetTokens: 2048,
    actModeReasoningEffort: 'HIGH',
  })
  const manager = open()
  expect(manager.read().lastUsedProvider).toBe('openai-compatible')
  const reasoning = { budgetTokens: 2048 }
  expect(manager.getProviderSettings('openai-compatible')).toEqual({
    provider: 'openai-compatible',
    model: 'llama',
    apiKey: 'own-key',
    baseUrl: 'http://localhost:1/v1',
    reasoning,
  })
  // The context window comes from the entry that the migration writes to the models file, so that
  // file has to be written before it is loaded.
  expect(await getModelsForProvider('openai-compatible')).toMatchObject({ llama: { contextWindow: 128_000 } })
  // No key is stored for anthropic; it is taken over because plan mode uses it. Its budget is
  // still the one of act mode.
  expect(manager.getProviderSettings('anthropic')).toEqual({ provider: 'anthropic', model: 'claude-x', reasoning })
  // Here the key alone is enough, and the model is the provider's default, since none was stored.
  expect(manager.getProviderSettings('gemini')).toMatchObject({ apiKey: 'g', model: expect.stringContaining('gemini') })
  const auth = { accessToken: 'access', refreshToken: 'refresh', accountId: 'account' }
  expect(manager.getProviderSettings('openai-codex')).toMatchObject({ apiKey: 'access', auth })
  expect(manager.getProviderSettings('tarvo')?.auth).toEqual({
    accessToken: 'id',
    refreshToken: 'next',
    expiresAt: 1_700_000_000_000,
    accountId: 'me',
  })
  // The settings file exists by now, so opening again must not bring back 'claude-x' from the old
  // files.
  manager.saveProviderSettings({ provider: 'anthropic', model: 'mine' })
  expect(open().getProviderSettings('anthropic')?.model).toBe('mine')
})

test("an application's own secrets of the same name are left alone", () => {
  const secretsPath = join(dataDir, 'secrets.json')
  // One text is no JSON, the other holds only keys that no provider uses, so neither gives the
  // migration anything to store.
  for (const text of ['damaged', '{"provider:1":"encrypted"}']) {
    write(secretsPath, text)
    open()
    expect(readFileSync(secretsPath, 'utf8')).toBe(text)
    // A settings file written here would end the migration for good, even if legacy data turned up
    // later.
    expect(existsSync(filePath)).toBe(false)
  }
})
