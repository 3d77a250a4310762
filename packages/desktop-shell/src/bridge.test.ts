/*
 * Runs a real `PageServer` with one `Bridge` behind it and plays the page with `ws` clients. The
 * bridge, its token and `onHang` are shared by the connection tests, so a new connection displaces
 * the one before. The last test needs neither and only reads files through `PageStorage`.
 */
import { writeFileSync } from 'node:fs'
import { once } from 'node:events'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { useFolder } from '../../../test/support/folder.ts'
import { Bridge } from './bridge.ts'
import { PageServer } from './pageServer.ts'
import { PageStorage } from './pageStorage.ts'

const folder = useFolder(afterAll)
const onHang = vi.fn<() => void>()
let server: PageServer
let bridge: Bridge
let token: string

const onRequest = async (_: string, argument: unknown) => argument

beforeAll(async () => {
  // Must come before the bridge, whose constructor starts its interval. Timeouts stay real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const storage = new PageStorage(join(folder, 'storage.json'))
  bridge = new Bridge({ title: '', bridgeScript: '', storage, onHang, onRequest, findFile: async (name) => name })
  // The token is random for each bridge and can be read only from the settings inside its script.
  token = /"token":"([^"]+)"/.exec(bridge.script)?.[1] ?? ''
  server = await PageServer.start()
  server.show({
    source: { folder: import.meta.dirname },
    icon: undefined,
    acceptBridge: (request, socket, head) => bridge.accept(request, socket, head),
  })
})
afterEach(() => onHang.mockClear())
afterAll(async () => {
  await bridge.close()
  server.close()
  vi.useRealTimers()
})

function connect(protocols = ['bridge', token], origin = 'http://loomdesk.localhost', host = 'loomdesk.localhost') {
  return new WebSocket(`ws://127.0.0.1:${server.port}/`, protocols, { origin, headers: { host } })
}

test('only the page that knows the token gets through', async () => {
  // The third token is wrong but keeps its length, so it gets as far as the comparison of bytes.
  // The last three carry the right token: `Bridge.accept` looks at neither origin nor host.
  const strangers = [
    connect([]),
    connect(['bridge']),
    connect(['bridge', `${token.slice(1)}x`]),
    connect(['bridge', token], 'http://example.com'),
    connect(['bridge', token], 'null'),
    connect(['bridge', token], undefined, `127.0.0.1:${server.port}`),
  ]
  const errors = (await Promise.all(strangers.map((stranger) => once(stranger, 'error')))) as [Error][]
  expect(errors.map(([error]) => error.message)).toEqual(strangers.map(() => 'socket hang up'))
  const page = connect()
  await once(page, 'open')
  expect(page.protocol).toBe('bridge')
  page.close()
})

test('a page that stays silent hangs, one that answers does not', async () => {
  const page = connect()
  await once(page, 'open')
  for (let second = 0; second < 60; second += 5) {
    vi.advanceTimersByTime(5000)
    await once(page, 'message')
    page.send('["alive"]')
    // Once this is answered, the sign has arrived too.
    page.send('["call",1,"echo"]')
    await once(page, 'message')
  }
  expect(onHang).not.toHaveBeenCalled()

  // The count starts at 0. The ticks at 5, 10 and 15 seconds raise it to 3, and the one at 20
  // reports the hang.
  vi.advanceTimersByTime(20_000)
  expect(onHang).toHaveBeenCalledOnce()
  page.close()
  await once(page, 'close')
  // Without a socket the bridge's timer returns early, so twelve more ticks report nothing.
  vi.advanceTimersByTime(60_000)
  expect(onHang).toHaveBeenCalledOnce()
})

test.each(['', 'null', '{"a":null,"b":1}'])(
  'a damaged file of what the page has stored (%s) keeps nobody out',
  (text) => {
    const file = join(folder, 'damaged.json')
    writeFileSync(file, text)
    expect(new PageStorage(file).changes).toEqual({})
  },
)
