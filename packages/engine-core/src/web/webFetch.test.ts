import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { isBlockedIp, type Network } from './networkGuard.ts'
import { collectStrings, isPrivateNetworkTarget } from './networkTargets.ts'
import { createWebFetchExecutor } from './webFetch.ts'

/** Of the names below "example.com", by which the test's server is found. The last one stays. */
let addresses: string[]
/**
 * Listeners by the path that is asked for. A path without one gets no answer at all, so a test has
 * to set it before it reads.
 */
let pages: Record<string, RequestListener>
let port: number

beforeEach(async () => {
  addresses = ['127.0.0.1']
  pages = {}
  const server = createServer((request, response) => pages[request.url ?? '']?.(request, response))
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  ;({ port } = server.address() as AddressInfo)
  onTestFinished(() => void server.close())
})

/** In this network, the test's server is a public one. */
const network: Network = {
  isBlockedIp: (ip) => ip !== '127.0.0.1' && isBlockedIp(ip),
  async lookup() {
    // Each lookup uses up one address until a single one is left. An empty list gives no address.
    const address = addresses.length > 1 ? addresses.shift() : addresses[0]
    return address === undefined ? [] : [{ address, family: 4 }]
  },
}

const read = (path: string, prompt = '', signal?: AbortSignal) =>
  createWebFetchExecutor(network)(`http://example.com:${port}${path}`, prompt, {
    sessionId: 's',
    agentId: 'a',
    iteration: 1,
    signal,
  })

/**
 * The given headers come last, so that a test can replace the content type.
 */
const show =
  (body: string | Buffer, headers: Record<string, string> = {}): RequestListener =>
  (_, response) =>
    response.writeHead(200, { 'content-type': 'text/html', ...headers }).end(body)

const moveTo =
  (location: string): RequestListener =>
  (_, response) =>
    response.writeHead(302, { location }).end()

test.each([
  ['127.0.0.1', true],
  [' 10.1.2.3', true],
  ['169.254.169.254', true],
  ['168.63.129.16', true],
  ['::ffff:192.0.0.192', true],
  ['0.0.0.0', true],
  ['::1', true],
  ['::ffff:127.0.0.1', true],
  ['::ffff:7f00:1', true],
  ['::7f00:1', true],
  ['64:ff9b::a00:1', true],
  ['fe80::1', true],
  ['fd00::1', true],
  ['64:ff9b::101:101', false],
  ['1.1.1.1', false],
  ['2606:4700::1111', false],
  ['example.com', false],
])('%s belongs to this machine or its network: %s', (ip, isBlocked) => {
  expect(isBlockedIp(ip)).toBe(isBlocked)
})

test.each([
  ['http://[::ffff:127.0.0.1]/', true],
  ['http://localhost.:8080/', true],
  ['https://printer.local/', true],
  ['https://metadata.google.internal/v1', true],
  ['https://example.com/?host=localhost', false],
  ['10.1.2.3', false],
])('%s leads into a private network by its own words: %s', (text, isPrivate) => {
  expect(isPrivateNetworkTarget(text)).toBe(isPrivate)
})

test('the addresses in the input of any tool are found', () => {
  // Items of a list count under the field that holds the list. `targets` is not `target`, so "c"
  // is left out.
  const input = { URL: ['a', { href: 'b' }], targets: ['c'], nested: { target: 'd', text: 'e' } }
  expect(collectStrings(input)).toEqual(['a', 'b', 'd'])
})

test('a page is read as people see it, also when it has moved', async () => {
  // The link `break.html` must be resolved against the address after the redirect, which gives
  // `/docs/break.html` and not `/break.html`.
  pages['/old'] = moveTo('/docs/new')
  pages['/docs/new'] = show(
    gzipSync(`<title>Loops</title><script>track()</script>
      <p>A loop ends
      with <a href="break.html">break</a>.</p>
      <pre><code>for n in <a href="/range">range</a>(3):\n    if n:\n        print(n)</code></pre>
      <table><tr><th>Name</th><th>Type</th></tr><tr><td><p>n</p></td><td>int</td></tr></table>`),
    { 'content-encoding': 'gzip' },
  )
  expect(await read('/old')).toBe(
    [
      'Loops',
      'A loop ends with break [/docs/break.html].',
      'for n in range(3):\n    if n:\n        print(n)',
      'Name | Type\nn | int',
    ].join('\n\n'),
  )
})

test.each([
  ['utf-8', '<meta charset="utf-8">café'],
  ['a page that names its encoding', '<meta charset="latin1">caf\xe9'],
])('letters beyond English survive in %s', async (_, html) => {
  // In latin1, "é" is the single byte E9, which is not valid UTF-8. The bytes must therefore match
  // the encoding that the page names.
  pages['/'] = show(Buffer.from(html, html.includes('latin1') ? 'latin1' : 'utf8'))
  expect(await read('/')).toBe('café')
})

test('of a long page, the parts are returned that the prompt asks for', async () => {
  // Each paragraph has 14 × 80 = 1,120 characters, so the page comes to more than 220,000, far
  // above the 40,000 that are kept. The bound of 41,000 leaves room for the notice and the marks
  // of omission.
  const chapters = Array.from(
    { length: 200 },
    (_, chapter) => `<h2>Chapter ${chapter}</h2><p>${'All about it. '.repeat(80)}</p>`,
  )
  chapters[150] = '<p>The proxy is set with HTTP_PROXY.</p>'
  pages['/'] = show(chapters.join(''))
  const text = await read('/', 'How is a proxy set?')
  expect(text).toContain('HTTP_PROXY')
  expect(text.length).toBeLessThan(41_000)
})

// The number 167772161 is 10 × 2^24 + 1, which URL parsing turns into 10.0.0.1. The flood is small
// while packed, so the limit has to count unpacked bytes.
test.each<[string, RequestListener, string]>([
  [
    'that redirects to this machine',
    moveTo('http://[::1]/'),
    'resolves to a private/loopback/link-local address (::1)',
  ],
  ['that redirects to a number', moveTo('http://167772161/'), 'link-local address (10.0.0.1)'],
  ['that redirects to a file', moveTo('file:///etc/passwd'), 'Only web addresses'],
  ['that redirects for ever', moveTo('/'), 'again and again'],
  ['that its scripts would draw', show('<div id="root"></div>'), 'no text'],
  ['that is missing', (_, response) => response.writeHead(404).end(), '404 Not Found'],
  ['that is a picture', show('', { 'content-type': 'image/png' }), 'image/png'],
  ['that unpacks to a flood', show(gzipSync(Buffer.alloc(200e6)), { 'content-encoding': 'gzip' }), 'larger than 10 MB'],
])('a page %s is refused', async (_, listener, reason) => {
  pages['/'] = listener
  await expect(read('/')).rejects.toThrow(reason)
})

test('a name that changes its address between two requests leads nowhere else', async () => {
  pages['/'] = moveTo('/next')
  // The first request takes the first address, and the redirect looks the name up again and gets
  // the second.
  addresses = ['127.0.0.1', '192.168.0.1']
  await expect(read('/')).rejects.toThrow('link-local address (192.168.0.1)')
  addresses = []
  await expect(read('/')).rejects.toThrow('resolves to no addresses ("example.com")')
})

test('a page that is made to keep its reader busy keeps nobody else waiting', async () => {
  // About 5.1 MB, which stays below the limit of 10 MB, so the page does reach the reader.
  pages['/busy'] = show('<b>'.repeat(1_700_000))
  pages['/'] = show('Hello')
  const stop = new AbortController()
  // Not awaited yet, so that the next page is read while this one is under way.
  const busy = read('/busy', '', stop.signal)
  expect(await read('/')).toBe('Hello')
  stop.abort()
  await expect(busy).rejects.toThrow('aborted')
  // The reader must still work after a reading was aborted.
  expect(await read('/')).toBe('Hello')
})
