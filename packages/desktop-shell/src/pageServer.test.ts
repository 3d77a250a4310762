/*
 * Checks the window's proxy over real connections: what it serves, what it refuses and how it lets
 * the browser cache. One server and one folder are shared by all tests but the last. The first
 * test shows the page, and the later ones need it: until then, requests for files would wait. The
 * last test starts a server of its own, whose page comes from a development server.
 */
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer, request, type IncomingMessage, type RequestOptions } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { PageServer, type ServedPage } from './pageServer.ts'

const folder = useFolder(afterAll)
const page = join(folder, 'page')
const shown: ServedPage = { source: { folder: page }, icon: undefined, acceptBridge: () => false }
let server: PageServer

beforeAll(async () => {
  mkdirSync(join(page, 'assets'), { recursive: true })
  writeFileSync(join(page, 'index.html'), '<title>page</title>')
  writeFileSync(join(page, 'assets', 'main.js'), 'run()')
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  // Its name begins like that of the page's folder, so a comparison of paths without the separator
  // would let it through.
  mkdirSync(join(folder, 'page-2'))
  writeFileSync(join(folder, 'page-2', 'secret.txt'), 'secret')
  server = await PageServer.start()
})

afterAll(() => server.close())

/** Asks as the window does: the server is its proxy, so the path is a whole address. */
async function get(path: string, options: RequestOptions = {}, port = server.port) {
  const asked = request({ port, host: '127.0.0.1', path, agent: false, ...options }).end()
  const [answer] = (await once(asked, 'response')) as [IncomingMessage]
  return { status: answer.statusCode, headers: answer.headers, body: await text(answer) }
}

/**
 * Node would otherwise send the loopback address and port as host, and the server answers that
 * with 403.
 */
const fromPage = { headers: { host: 'loomdesk.localhost' } }

test('the window gets its page once there is one', async () => {
  // Must be asked before `show`, which settles the page for good on this server.
  const waiting = get('http://loomdesk.localhost/', fromPage)
  expect(await Promise.race([waiting, sleep(30, 'nothing yet')])).toBe('nothing yet')
  server.show(shown)
  const { status, headers, body } = await waiting
  expect({ status, body, type: headers['content-type'] }).toEqual({
    status: 200,
    body: '<title>page</title>',
    type: 'text/html; charset=utf-8',
  })
  // The lookahead fails if `allow-popups` stands anywhere after `sandbox`.
  expect(headers['content-security-policy']).toMatch(/script-src 'self';.*sandbox (?!.*allow-popups)/)
})

test('a restart loads no file again that has stayed the same, and every one that has changed', async () => {
  // Other contents have another name.
  const script = await get('http://loomdesk.localhost/assets/main.js', fromPage)
  // Only paths below `/assets/` get this. The index has a fixed name, so the browser has to ask
  // for it again with its etag.
  expect(script.headers['cache-control']).toContain('immutable')

  const file = 'http://loomdesk.localhost/'
  const etag = (await get(file, fromPage)).headers.etag
  const again = { headers: { ...fromPage.headers, 'if-none-match': etag } }
  expect(await get(file, again)).toMatchObject({ status: 304, body: '' })
  // The etag holds time and size. The text grows from 19 to 23 bytes, so it changes even if both
  // writes fall on the same time.
  writeFileSync(join(page, 'index.html'), '<title>new page</title>')
  expect(await get(file, again)).toMatchObject({ status: 200, body: '<title>new page</title>' })
})

// These fail at different points. `..%2f` stays in the parsed path and leaves the folder only once
// decoded, while `%2e%2e` is already resolved by the URL parser and names a missing file. An
// encoded absolute path is joined below the folder, a lone `%` cannot be decoded, and `assets` is
// a folder and not a file.
test.each([
  'http://loomdesk.localhost/..%2fsecret.txt',
  'http://loomdesk.localhost/%2e%2e/secret.txt',
  'http://loomdesk.localhost/assets/..%2f..%2fsecret.txt',
  'http://loomdesk.localhost/..%2fpage-2/secret.txt',
  `http://loomdesk.localhost/${encodeURIComponent(join(folder, 'secret.txt'))}`,
  'http://loomdesk.localhost/index.html%00.txt',
  'http://loomdesk.localhost/%',
  'http://loomdesk.localhost/assets',
])('%s is no file of the page', async (address) => {
  expect(await get(address, fromPage)).toMatchObject({ status: 404, body: '' })
})

test('the window reaches no other address', async () => {
  expect(await get('http://example.com/', { headers: { host: 'example.com' } })).toMatchObject({ status: 403 })
  // Address and host header must both name the page: here only the header does, and in the next
  // request the header has a port too many.
  expect(await get('http://example.com/', fromPage)).toMatchObject({ status: 403 })
  expect(await get('/', { headers: { host: `loomdesk.localhost:${server.port}` } })).toMatchObject({ status: 403 })
  expect(await get('http://loomdesk.localhost/', { ...fromPage, method: 'POST' })).toMatchObject({ status: 405 })
  // A tunnel is granted for port 80 of the page's host alone, so even its own name fails with port
  // 22.
  for (const path of ['example.com:443', '127.0.0.1:80', 'loomdesk.localhost:22']) {
    const tunnel = request({ port: server.port, host: '127.0.0.1', method: 'CONNECT', path, agent: false }).end()
    const [answer] = (await once(tunnel, 'connect')) as [IncomingMessage]
    expect(answer.statusCode).toBe(403)
  }
})

test('in development the page comes from its server, and nothing from any other', async () => {
  // Echoes what it was asked, so the answers show exactly which path and query were passed on.
  const devServer = createServer((asked, answer) => answer.end(`${asked.method} ${asked.url}`)).listen(0, '127.0.0.1')
  await once(devServer, 'listening')
  // The shared server already has its page, and a second `show` would change nothing there.
  const development = await PageServer.start()
  const source = { devServer: `http://127.0.0.1:${(devServer.address() as AddressInfo).port}/` }
  development.show({ ...shown, source })
  const ask = async (path: string) => (await get(path, fromPage, development.port)).body
  expect(await ask('http://loomdesk.localhost/src/main.tsx?t=1')).toBe('GET /src/main.tsx?t=1')
  // Resolved as a relative address, `//example.com/x` would name another host. Set as a path, it
  // stays on the development server.
  expect(await ask('http://loomdesk.localhost//example.com/x')).toBe('GET //example.com/x')
  development.close()
  devServer.close()
})
