import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { EventPayloads } from '@loomdesk/ipc'
import { onTestFinished, vi } from 'vitest'
import { connectWindow } from '../../../test/support/connectWindow.ts'
import { openTestBase } from '../../../test/support/serviceBase.ts'
import { createMemorySecretStore, type SecretStore } from '../secrets/index.ts'
import { openProviders } from './openProviders.ts'

/** The providers of an empty data directory, and the channels by which an interface reaches them. */
export function openTestProviders(secrets: SecretStore = createMemorySecretStore(), openExternal = noBrowser) {
  const base = openTestBase()
  const { store: providers, refresher, channels } = openProviders({ ...base, secrets, openExternal })
  const notices: EventPayloads['provider-models-updated'][] = []
  base.onEvent((event) => {
    if (event.kind === 'provider-models-updated') notices.push(event.payload)
  })
  return {
    config: base.config,
    providers,
    refresher,
    notices,
    logged: base.logged,
    /** Resolves with the notice of the next refresh that nobody waits for. */
    nextNotice: () => vi.waitUntil(() => notices.shift(), 60_000),
    readConfig: () => readFileSync(join(base.dataDir, 'config.json'), 'utf8'),
    invoke: connectWindow(channels),
  }
}

async function noBrowser(_url: string): Promise<void> {
  throw new Error('There is no browser.')
}

interface Exchange {
  path: string
  headers: IncomingHttpHeaders
  body: string
}

/**
 * A server that answers each path with what stands there: JSON, a page, a status, both, or another address to go to. Where it
 * refuses a request, it repeats the key that came with it.
 */
export async function serve(answers: Record<string, unknown>) {
  const requests: Exchange[] = []
  const server = createServer(async (request, response) => {
    const { url = '', headers } = request
    const body = await text(request)
    requests.push({ path: url, headers, body })
    const stored = answers[url] ?? 404
    const answer = typeof stored === 'function' ? await (stored as (body: string) => unknown)(body) : stored
    if (answer instanceof Response) response.writeHead(answer.status).end(await answer.clone().text())
    else if (typeof answer === 'number')
      response.writeHead(answer, `No ${String(headers.authorization ?? headers['x-api-key'])}`).end()
    else if (typeof answer === 'string') response.writeHead(307, { location: answer }).end()
    else response.end(Buffer.isBuffer(answer) ? answer : JSON.stringify(answer))
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const close = async () => {
    server.close()
    server.closeAllConnections()
  }
  onTestFinished(close)
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { origin, url: `${origin}/v1`, requests, close }
}
