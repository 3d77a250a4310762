/*
 * Compares reading a page as text with requesting the same page alone. A server on this machine
 * gives both the same HTML of 300 sections after the same delay, so the difference is the work
 * done around the request. Ten readings go ahead of the timing, then both take turns for 15
 * rounds.
 */
import { createServer, get, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { createWebFetchExecutor } from '@loomdesk/engine-core/web'
import { type Measurement, timeByTurns } from './measure.ts'

const ROUNDS = 15

/** How long a site takes to answer. */
const ANSWER_MS = 100

export const title = 'Web pages that agents read'

/** What it costs to guard the request and to turn the page into text, against the request alone. */
export async function bench(): Promise<Measurement[]> {
  const sections = Array.from({ length: 300 }, (_, index) => {
    const code = `<pre><code>const entry = await <a href="/api/open">open</a>(${index})\nentry.close()</code></pre>`
    return `<section><h2 id="s${index}">Entry ${index}</h2><p>${'What it does, and <b>when</b>. '.repeat(10)}</p>${code}</section>`
  })
  const page = `<!doctype html><title>Reference</title><main>${sections.join('\n')}</main>`
  const server = createServer((_, response) => {
    setTimeout(() => response.writeHead(200, { 'content-type': 'text/html' }).end(page), ANSWER_MS)
  })
  // Port 0 lets the system choose a free one. It is known only once the server listens, so the
  // address is read after this.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  // The server has a loopback address, so the check for blocked addresses has to let it pass.
  const webFetch = createWebFetchExecutor({ isBlockedIp: () => false })
  const context = { sessionId: 'session', agentId: 'agent', iteration: 1 }
  try {
    // The first pages are read by code that is not compiled yet.
    for (let page = 0; page < 10; page++) await webFetch(url, '', context)
    const { read, request } = await timeByTurns(ROUNDS, {
      read: () => webFetch(url, 'When does an entry close?', context),
      // Without an agent each request opens a connection of its own, and buffer waits for the
      // whole body, not just for the headers.
      request: async () => buffer(await new Promise<IncomingMessage>((resolve) => get(url, { agent: false }, resolve))),
    })
    return [
      {
        name: `a page of ${Math.round(page.length / 1000)} kB, as text`,
        value: read,
        unit: 'ms',
        baseline: { name: `the request, answered after ${ANSWER_MS} ms`, value: request },
        goal: { underTimes: 1.2 },
      },
    ]
  } finally {
    server.close()
  }
}
