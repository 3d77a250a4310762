/*
 * Tries the local callback server with real requests: what it accepts, how long it waits, and what
 * it does when ports are taken.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { startLocalOAuthServer } from './index.ts'

/**
 * Port 0 lets the system choose a free one, so the tests do not collide with other programs.
 */
const options = { ports: [0], callbackPath: '/back', expectedState: 'mine', timeoutMs: 60_000 }

const visit = async (url: string) => (await fetch(url)).status

test('only the browser that comes back from this sign-in is heard', async () => {
  const server = await startLocalOAuthServer(options)
  const { callbackUrl } = server
  // The forged visits must not use up the wait: the right one still gets through after them.
  expect(await visit(`${callbackUrl}?code=forged&state=other`)).toBe(404)
  expect(await visit(callbackUrl.replace('/back', '//'))).toBe(404)
  expect(await visit(`${callbackUrl}/else?code=forged&state=mine`)).toBe(404)
  expect(await visit(`${callbackUrl}?state=mine&code=right`)).toBe(200)
  // The browser has already come back by now, so the answer must be kept until somebody asks for
  // it.
  expect(await server.waitForCallback()).toEqual({ state: 'mine', code: 'right' })
  server.close()
  await expect(fetch(callbackUrl)).rejects.toThrow('fetch failed')
})

test('nobody waits longer than wanted, and a taken port is passed over', async () => {
  const other = createServer()
  await new Promise<void>((resolve) => {
    other.listen(0, '127.0.0.1', resolve)
  })
  const { port } = other.address() as AddressInfo

  const late = await startLocalOAuthServer({ ...options, ports: [port, 0], timeoutMs: 1 })
  expect(late.callbackUrl).not.toContain(`:${port}/`)
  expect(await late.waitForCallback()).toBeNull()
  late.close()

  // With no port left the start still succeeds, with an empty address. `visitSignInPage` relies on
  // this to ask for a pasted answer.
  const none = await startLocalOAuthServer({ ...options, ports: [port] })
  expect(none.callbackUrl).toBe('')
  none.close()
  // Waiting after the close must end with null; otherwise a sign-in without a server would hang.
  expect(await none.waitForCallback()).toBeNull()
  other.close()
})
