/*
 * Runs whole sign-ins, in the browser and by device code, against a local identity service that
 * stands in for the real one. The environment variable for the sign-in host is stubbed before each
 * test, while the callback ports are changed once in the shared configuration. Both take effect
 * after the import because the code under test reads the configuration at each call. The last
 * cases replace `fetch` itself to try out single statuses.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type IdentityService, startIdentityService } from '../../../../test/support/identityService.ts'
import { OPENAI_CODEX_OAUTH_CONFIG } from './codexConfig.ts'
import { loginOpenAICodex, pollOpenAICodexDeviceAuth, startOpenAICodexDeviceAuth } from './index.ts'

let service: IdentityService

beforeAll(async () => {
  service = await startIdentityService()
  // Other suites may run on this machine.
  const others = await Promise.all([takePort(0), takePort(0)])
  // Both servers listened at the same time, so the two numbers differ. They are closed again
  // because the sign-in has to listen there itself.
  const [port = 0, otherCallbackPort = 0] = others.map((other) => (other.address() as AddressInfo).port)
  for (const other of others) other.close()
  service.redirectPorts = [port, otherCallbackPort]
  Object.assign(OPENAI_CODEX_OAUTH_CONFIG, { redirectUri: `http://127.0.0.1:${port}/auth/callback`, otherCallbackPort })
})

async function takePort(port: number) {
  const server = createServer().listen(port, '127.0.0.1')
  await once(server, 'listening')
  return server
}

beforeEach(() => {
  vi.stubEnv('LOOMDESK_OPENAI_AUTH_URL', service.url)
  // The first test makes the service refuse, so the consent is restored before each one.
  service.saysYes = true
})

afterEach(() => {
  vi.unstubAllEnvs()
})

afterAll(() => service.close())

const ada = { accountId: 'account-1', email: 'ada@example.com', metadata: { provider: 'openai-codex' } }

/** Follows the page back to the program, as the browser does. */
const openInBrowser = ({ url }: { url: string }) => void fetch(url).catch(() => {})

test('people sign in in the browser, and begin anew as often as they like', async () => {
  const urls: string[] = []
  // This attempt only notes its address and never opens it, so it is still waiting when the second
  // one begins.
  const first = loginOpenAICodex({ onAuth: ({ url }) => void urls.push(url) })
  // Without this wait the second attempt could replace the first before it has reached the page.
  await vi.waitFor(() => expect(urls).toHaveLength(1))
  const second = loginOpenAICodex({ onAuth: openInBrowser })
  await expect(first).rejects.toMatchObject({ code: 'replaced' })
  expect(await second).toMatchObject(ada)
  expect(service.acceptsKey((await second).access)).toBe(true)

  service.saysYes = false
  await expect(loginOpenAICodex({ onAuth: openInBrowser })).rejects.toMatchObject({ code: 'declined' })
  const controller = new AbortController()
  // The abort comes from within `onAuth`, when the local server is already up. The caller's own
  // reason must come out, not an `OAuthSignInError`.
  const onAuth = () => controller.abort(new Error('The window was closed.'))
  await expect(loginOpenAICodex({ onAuth }, { signal: controller.signal })).rejects.toThrow('The window was closed.')
})

/** A person pastes what the browser shows in the end, or a part of it. */
function pasteAnswer(change: (url: URL) => string) {
  let page = ''
  return loginOpenAICodex({
    onAuth: ({ url }) => void (page = url),
    async onPrompt() {
      // The redirect is not followed, since its target port belongs to another program here. The
      // `location` header holds the address that a person would see in the browser.
      const { headers } = await fetch(page, { redirect: 'manual' })
      return change(new URL(headers.get('location') ?? ''))
    },
  })
}

test('where other programs have the ports, people paste the answer, but no forged one', async () => {
  // Both ports have to be taken, as a single free one would be enough for the browser to come
  // back.
  for (const port of service.redirectPorts) {
    const other = await takePort(port)
    onTestFinished(() => void other.close())
  }
  // Without `onPrompt` there is no other way for the answer to arrive, so the attempt fails before
  // any page is shown.
  await expect(loginOpenAICodex({})).rejects.toMatchObject({ code: 'ports-taken' })

  expect(await pasteAnswer(({ href }) => href)).toMatchObject(ada)
  // A bare code carries no state and is accepted; the next case keeps the code but changes the
  // state, and is turned down.
  expect(await pasteAnswer(({ searchParams }) => searchParams.get('code') ?? '')).toMatchObject(ada)
  const forged = pasteAnswer((url) => {
    url.searchParams.set('state', 'of-another')
    return url.href
  })
  await expect(forged).rejects.toMatchObject({ code: 'unusable-answer' })
})

test('people sign in with a code on another device', async () => {
  const device = await startOpenAICodexDeviceAuth()
  expect(device).toMatchObject({ intervalMs: 1000, verificationUrl: `${service.url}/codex/device` })
  // Before the person has entered the code, a poll gives nothing and does not fail, so the same
  // device object serves again below.
  expect(await pollOpenAICodexDeviceAuth(device)).toBeUndefined()
  service.enterCode(device.userCode)
  expect(await pollOpenAICodexDeviceAuth(device)).toMatchObject(ada)
  await expect(pollOpenAICodexDeviceAuth({ ...device, expiresAt: 0 })).rejects.toThrow('CHATGPT_DEVICE_AUTH_EXPIRED')
})

// A 404 shows the difference between the two steps: it ends the start, but tells a poll to go on
// waiting.
test.each([
  [404, 'CHATGPT_DEVICE_AUTH_DISABLED', undefined],
  [500, 'CHATGPT_DEVICE_AUTH_REQUEST: 500', 'CHATGPT_DEVICE_AUTH_REQUEST: 500'],
  [200, 'CHATGPT_DEVICE_AUTH_INVALID_RESPONSE', 'CHATGPT_DEVICE_AUTH_INVALID_RESPONSE'],
])('a service that answers %i to a device', async (status, toStart, toPoll) => {
  vi.stubGlobal('fetch', async () => Response.json({}, { status }))
  onTestFinished(() => void vi.unstubAllGlobals())
  await expect(startOpenAICodexDeviceAuth()).rejects.toThrow(toStart)
  const device = {
    deviceAuthId: 'd',
    userCode: 'c',
    verificationUrl: '',
    intervalMs: 1,
    expiresAt: Date.now() + 60_000,
  }
  // A rejection is turned into its message, so one comparison covers both the errors and the
  // `undefined` of a 404.
  const answer = await pollOpenAICodexDeviceAuth(device).catch(({ message }: Error) => message)
  expect(answer).toBe(toPoll)
})
