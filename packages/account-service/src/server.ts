/*
 * Carries requests from Node's HTTP server to a service that works with Request and Response
 * objects, and its answers back. Bodies are read and answers gathered whole, so neither is
 * streamed. When something fails on the way, the connection is cut without an answer.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { AccountService } from './accountService.ts'

export interface AccountServer {
  /** The port that it really listens on. */
  port: number
  close(): Promise<void>
}

const MAX_BODY_BYTES = 1024 * 1024

/** Offers a service over HTTP, to this machine only. Port 0 takes any free one. */
export async function serveAccounts(
  service: Pick<AccountService, 'handle'>,
  { port }: { port: number },
): Promise<AccountServer> {
  const server = createServer((incoming, outgoing) => {
    answer(service, incoming, outgoing).catch(() => outgoing.destroy())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve)
  })
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      // Closing waits for open connections to end, so a request still running would hold it up if
      // it were not cut first.
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

async function answer(
  service: Pick<AccountService, 'handle'>,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> {
  const body = await readBody(incoming)
  const { method = 'GET', url = '/', headers } = incoming
  // Only a body that is too long is undefined; an empty one is still a Buffer and passes. A target
  // such as "*" gets 400, since it cannot follow the host.
  if (!body || !url.startsWith('/')) {
    outgoing.writeHead(body ? 400 : 413, { connection: 'close' }).end()
    return
  }
  // A Request refuses a body with GET or HEAD, so one sent with them is dropped.
  const request = new Request(`http://localhost${url}`, {
    method,
    headers: Object.entries(headers).map(([name, value]) => [name, String(value)] as [string, string]),
    ...(method !== 'GET' && method !== 'HEAD' && { body }),
  })
  const response = await service.handle(request)
  outgoing.writeHead(response.status, Object.fromEntries(response.headers))
  outgoing.end(Buffer.from(await response.arrayBuffer()))
}

/** Answers nothing when there is more than any caller would send. */
async function readBody(incoming: IncomingMessage): Promise<Buffer<ArrayBuffer> | undefined> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
