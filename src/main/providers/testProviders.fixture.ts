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
import { buildProviderHandlers, ModelRefresher, ProviderStore } from './index.ts'

/** The providers of an empty data directory, and the channels by which an interface reaches them. */
export function openProviders(secrets: SecretStore = createMemorySecretStore()) {
  const { config, dataDir } = openTestBase()
  const notices: EventPayloads['provider-models-updated'][] = []
  const warnings: object[] = []
  const providers = new ProviderStore({ config, secrets })
  const refresher = new ModelRefresher({
    providers,
    broadcast: ({ payload }) => void notices.push(payload),
    log: { warn: (context) => void warnings.push(context) },
  })
  return {
    config,
    providers,
    refresher,
    notices,
    warnings,
    /** Resolves with the notice of the next refresh that nobody waits for. */
    nextNotice: () => vi.waitUntil(() => notices.shift()),
    readConfig: () => readFileSync(join(dataDir, 'config.json'), 'utf8'),
    invoke: connectWindow(buildProviderHandlers({ providers, refresher })),
  }
}

interface Exchange {
  path: string
  headers: IncomingHttpHeaders
  body: string
}

/** A server that answers each path with what stands there: JSON, a page, a status, or another address to go to. */
export async function serve(answers: Record<string, unknown>) {
  const requests: Exchange[] = []
  const server = createServer(async (request, response) => {
    const { url = '', headers } = request
    const body = await text(request)
    requests.push({ path: url, headers, body })
    const stored = answers[url] ?? 404
    const answer = typeof stored === 'function' ? await (stored as (body: string) => unknown)(body) : stored
    if (typeof answer === 'number') response.writeHead(answer).end()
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
