/*
 * Runs HookLifecycle against real HTTP servers on the loopback address, and once with a command
 * hook. Each test opens a lifecycle on a folder from useFolder, lets it run the same fixed
 * request, and compares the merged answer with what the server saw, the log or the listed runs.
 * The shared session id 's' is the key for listRuns, and the shared correlation id 'c' is what the
 * recursion test counts.
 */
import { readFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../../test/support/folder.ts'
import { HookLifecycle, type HooksNeeds } from './hookLifecycle.ts'

const request = { hookName: 'tool_call', sessionId: 's', runId: 'r', correlationId: 'c', place: undefined } as const

function openLifecycle(needs: Partial<HooksNeeds>) {
  const dataDir = useFolder()
  const lifecycle = new HookLifecycle({
    dataDir,
    homeDir: join(dataDir, 'home'),
    now: Date.now,
    isIsolated: () => false,
    isConfirmed: () => false,
    ...needs,
  })
  // The object from describe is the payload that arrives at the hook as its JSON body.
  const run = () => lifecycle.run({ ...request, describe: () => ({ tool: 'rm' }) })
  return { lifecycle, run, readLog: () => readFileSync(join(dataDir, 'logs', 'hooks.jsonl'), 'utf8') }
}

/** Answers its address. */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener)
  // Port 0 lets the system choose a free one. The port is known only once the server listens, so
  // the address is read after this wait.
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('a hook behind an address reads the call, and refuses it as a program would', async () => {
  const seen: unknown[] = []
  const url = await serve(async (incoming, response) => {
    const body = (await incoming.toArray()).join('')
    seen.push([incoming.method, incoming.headers['x-own'], JSON.parse(body)])
    // Free text may come first; the decision stands in the last line.
    response.end('Looked at it.\nHOOK_CONTROL\t{"cancel":true,"context":"Not here."}')
  })
  const target = {
    kind: 'http',
    url: `${url}/check?key=secret`,
    headers: { 'x-own': 'a' },
    capabilities: ['veto'],
  } as const
  const { lifecycle, run, readLog } = openLifecycle({ initialTargets: { tool_call: [target] } })
  expect(await run()).toStrictEqual({ cancel: true, context: 'Not here.' })
  expect(seen).toStrictEqual([['POST', 'a', { tool: 'rm' }]])
  expect([...lifecycle.capabilities]).toStrictEqual(['veto'])
  // The log entry is JSON, so the quote right after /check shows that the name ends with the path
  // and the query was left out.
  expect(readLog()).toContain('/check"')
  expect(readLog()).not.toContain('key=')
  lifecycle.refresh({})
  expect(await run()).toBeUndefined()
})

// The second body has 20 spaces and 15 more characters, 35 bytes against a limit of 20. Both cases
// hold a cancel that would take effect if the redirect were followed or the long answer accepted.
test.each([
  ['leads elsewhere', { location: '/other' }, '', 'HTTP 302'],
  ['says more than is read', {}, `${' '.repeat(20)}{"cancel":true}`, 'Hook HTTP output exceeded 20 bytes'],
])('nothing gets through when the address %s', async (_, headers, body, error) => {
  const paths: (string | undefined)[] = []
  const url = await serve(({ url: path }, response) => {
    paths.push(path)
    response.writeHead('location' in headers ? 302 : 200, headers).end(path === '/other' ? '{"cancel":true}' : body)
  })
  const { lifecycle, run } = openLifecycle({
    initialTargets: { tool_call: [{ kind: 'http', url }] },
    outputLimitBytes: 20,
  })
  expect(await run()).toBeUndefined()
  // A followed redirect would add '/other' here.
  expect(paths).toStrictEqual(['/'])
  expect(lifecycle.listRuns('s')).toMatchObject([{ statuses: ['failed'], error: expect.stringContaining(error) }])
})

function refuse(url: URL): void {
  if (url.hostname === 'refused.example') throw new Error('not allowed')
}

test('a program can keep hooks from an address, and a name that leads to this machine gets none', async () => {
  // Each fails at another step: the first does not parse as a URL, the second is turned down by
  // the guard, and the third passes the guard but is refused when the request is sent.
  const targets = ['no address', 'http://refused.example', 'http://localhost.localdomain:1'].map(
    (url) => ({ kind: 'http', url }) as const,
  )
  const { lifecycle, run } = openLifecycle({ initialTargets: { tool_call: targets }, urlGuard: refuse })
  expect(await run()).toBeUndefined()
  expect(lifecycle.listRuns('s')).toMatchObject([
    { statuses: ['failed', 'failed', 'failed'], error: expect.stringContaining('SSRF') },
  ])
})

test('a proxy leads to the hooks that are not on this machine', async () => {
  const asked: (string | undefined)[] = []
  const url = await serve(({ url: path }, response) => {
    asked.push(path)
    response.end('{"cancel":true}')
  })
  // One server plays both the proxy and the near hook. A name under .invalid never resolves, so
  // the far hook can only answer through the proxy, which is asked for the full URL, while a
  // direct request carries just the path.
  const targets = ['http://hooks.invalid/far', `${url}/near`].map((target) => ({ kind: 'http', url: target }) as const)
  const { run } = openLifecycle({
    initialTargets: { tool_call: targets },
    networkPolicy: { proxyUrl: url },
    timeoutMs: Infinity,
  })
  expect(await run()).toStrictEqual({ cancel: true })
  expect(asked).toStrictEqual(['http://hooks.invalid/far', '/near'])
})

test('hooks that start themselves again come to an end, and those of calls side by side are none of them', async () => {
  let started = 0
  const { lifecycle, run } = openLifecycle({
    initialTargets: { tool_call: [{ kind: 'command', command: ['true'] }] },
    maxDepth: 2,
  })
  // Each describe starts the next run inside its own, so the depths are 0, 1 and 2, which pass,
  // and then 3, which exceeds 2 and rejects. That fourth run never reaches describe, hence three
  // starts.
  const runAgain = (): Promise<unknown> =>
    lifecycle.run({
      ...request,
      async describe() {
        started += 1
        await runAgain()
        return {}
      },
    })
  await expect(runAgain()).rejects.toThrow('Hook recursion limit exceeded for correlation c at depth 3 (max 2)')
  expect(started).toBe(3)
  // Six runs share the correlation id, yet each starts outside of the others at depth 0.
  await expect(Promise.all(Array.from({ length: 6 }, run))).resolves.toHaveLength(6)
})
