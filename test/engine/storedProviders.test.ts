/*
 * Checks which credentials reach a model server when they come from stored provider settings, from
 * a device sign-in or from the session itself. A pretend identity service issues keys and can end
 * them, and the model server asks it about each key that is not one of two fixed ones. Ending keys
 * there thus makes the next model request fail until the core has renewed them. All of it is set
 * up afresh for each test, with the settings file inside the test's own folder.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  getProviderAuthHandler,
  listOpenAICodexModels,
  pollOpenAICodexDeviceAuth,
  ProviderSettingsManager,
  startOpenAICodexDeviceAuth,
  TarvoCore,
} from '@loomdesk/engine-core'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useFolder } from '../support/folder.ts'
import { type IdentityService, startIdentityService } from '../support/identityService.ts'
import { type ModelServer, startModelServer } from '../support/modelServer/index.ts'

const provider = 'openai-codex'

let identity: IdentityService
let server: ModelServer
let core: TarvoCore
let cwd: string
let providerSettingsManager: ProviderSettingsManager

beforeEach(async () => {
  identity = await startIdentityService()
  // The check is made anew for each key that arrives, so a key ended at the identity service is
  // refused here from then on. The two fixed words serve the test of plain keys.
  const acceptsKey = (key: string) => ['stored', 'own'].includes(key) || identity.acceptsKey(key)
  server = await startModelServer({ acceptsKey })
  // Both addresses lead to local servers, and the stubs are removed when the test ends so that
  // other tests do not inherit them.
  vi.stubEnv('LOOMDESK_OPENAI_AUTH_URL', identity.url)
  vi.stubEnv('LOOMDESK_CHATGPT_URL', `${server.origin}/backend-api`)
  cwd = useFolder()
  providerSettingsManager = new ProviderSettingsManager({ filePath: join(cwd, 'settings', 'providers.json') })
  core = await TarvoCore.create({ dataDir: cwd, providerSettingsManager })
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await core.dispose()
    await server.close()
    await identity.close()
  })
})

/** What a program does whose person has their browser on another device. */
async function signIn() {
  const device = await startOpenAICodexDeviceAuth()
  // The code has to be entered before the polling starts, since nobody else would confirm it while
  // this function waits.
  identity.enterCode(device.userCode)
  const credentials = (await pollOpenAICodexDeviceAuth(device))!
  getProviderAuthHandler(provider)?.saveCredentials({ manager: providerSettingsManager, credentials })
  const [model] = await listOpenAICodexModels({ accessToken: credentials.access })
  return model?.id ?? ''
}

test('a program names the model, and the person stays signed in', async () => {
  const modelId = await signIn()
  server.play({ Go: ['One.'], Next: ['Two.'], Last: ['Three.'] })
  const config = { providerId: provider, modelId, cwd }
  const { sessionId } = await core.start({ config, interactive: true })
  expect(await core.send({ sessionId, prompt: 'Go.' })).toMatchObject({ text: 'One.' })
  // Read before the keys are ended, because a renewal replaces the stored tokens and the old ones
  // are needed for the checks below.
  const { auth } = providerSettingsManager.getProviderSettings(provider) ?? {}

  // Its service takes the key no longer, though it should have been valid for an hour.
  identity.endKeys()
  // The first attempt to renew it reaches nobody.
  const outages = [true]
  // The first read of isDown takes true out of the array. Later reads find it empty, get undefined
  // and fall back to false, so there is exactly one outage.
  Object.defineProperty(identity, 'isDown', { get: () => outages.pop() ?? false })
  expect(await core.send({ sessionId, prompt: 'Next.' })).toMatchObject({ text: 'Two.' })
  // Just one refresh token was spent, the one from the sign-in, so the failed attempt used up
  // nothing.
  expect(identity.spentTokens).toEqual([auth?.refreshToken])

  identity.endSignIns()
  // The failure may arrive as a rejection or inside the result. Turning a rejection into a string
  // lets one check cover both.
  const end = await core.send({ sessionId, prompt: 'Last.' }).catch(String)
  expect(JSON.stringify(end)).toContain('openai-codex requires re-authentication.')

  // Apart from the settings file, no file in the data folder may hold a token. Reading as latin1
  // maps each byte to one character, so plain tokens can be found in binary files such as
  // databases too.
  const stored = readdirSync(cwd, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && file.name !== 'providers.json')
    .map((file) => readFileSync(join(file.parentPath, file.name), 'latin1'))
    .join()
  for (const token of [...identity.spentTokens, auth?.accessToken ?? '']) expect(stored).not.toContain(token)
})

test('a plain key and an address are taken from the settings, and those of a session count more', async () => {
  server.play({ Go: ['One.'] })
  const start = async (providerId: string, more = {}) => {
    const config = { providerId, modelId: 'pretend-large', cwd, ...more }
    const { result } = await core.start({ config, interactive: true, prompt: 'Go.' })
    return [result?.text, server.requests.at(-1)?.headers.authorization]
  }
  providerSettingsManager.saveProviderSettings({ provider: 'deepseek', apiKey: 'stored', baseUrl: server.url })
  // A key of blanks counts as no key, so the stored one is used.
  expect(await start('deepseek', { apiKey: ' ' })).toEqual(['One.', 'Bearer stored'])
  expect(await start('deepseek', { apiKey: 'own' })).toEqual(['One.', 'Bearer own'])
  // Nobody has signed in there.
  providerSettingsManager.saveProviderSettings({ provider: 'tarvo', apiKey: 'stored', baseUrl: server.url })
  expect(await start('tarvo')).toEqual(['One.', 'Bearer stored'])
})
