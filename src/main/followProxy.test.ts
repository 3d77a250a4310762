/*
 * Runs one local server as both proxy and plain target, and tells the two ways apart by what
 * reaches it. A plain request gets a text back, while a tunnel request is noted and refused, so no
 * outside host is needed.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { followProxy } from './followProxy.ts'

test('what is outside is asked through the proxy, and all that is near directly', async () => {
  const asked: (string | undefined)[] = []
  const proxy = createServer((_, response) => void response.end('directly'))
  proxy.on('connect', ({ url }, socket) => {
    asked.push(url)
    socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
  })
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  const connections = Symbol.for('undici.globalDispatcher.1')
  // The dispatcher belongs to the whole process, so it is put back after the test.
  const before: unknown = Reflect.get(globalThis, connections)
  onTestFinished(() => {
    Reflect.set(globalThis, connections, before)
    proxy.close().closeAllConnections()
  })
  const { port } = proxy.address() as AddressInfo

  const errors: object[] = []
  const log = { error: (context: object) => void errors.push(context) }
  // An unreadable proxy address is logged once, and requests still go out directly.
  followProxy({ HTTPS_PROXY: 'http://[' }, log)
  expect(errors).toHaveLength(1)
  expect(await read(`http://127.0.0.1:${port}`)).toBe('directly')

  const env = { http_proxy: `127.0.0.1:${port}`, HTTPS_PROXY: `http://127.0.0.1:${port}`, NO_PROXY: 'near.invalid' }
  // The callback marks "box" as near, while NO_PROXY covers "near".
  followProxy(env, log, async ({ hostname }) => hostname === '127.0.0.1' || hostname === 'box.invalid')
  expect(await read(`http://127.0.0.1:${port}`)).toBe('directly')
  for (const name of ['https://models', 'http://models', 'https://near', 'https://box']) await read(`${name}.invalid`)
  // Only "models" went through the proxy, over plain http as well, with port 80.
  expect(asked).toEqual(['models.invalid:443', 'models.invalid:80'])
})

/**
 * A refused tunnel makes fetch fail, which becomes undefined so that the loop goes on.
 */
const read = (url: string) =>
  fetch(url).then(
    (response) => response.text(),
    () => undefined,
  )
