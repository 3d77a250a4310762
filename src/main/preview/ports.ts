import { once } from 'node:events'
import { createServer } from 'node:net'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

/** Many development servers listen on the second one alone. */
const LOOPBACK = ['127.0.0.1', '::1']

const DEFAULT_RANGE = { from: 4173, to: 4199 }

interface WantedPorts {
  port?: number
  portRange?: { from: number; to: number }
}

/** Takes the first free port. `reserve` answers false for one that somebody else is about to use. */
export async function findPort(
  { port: only, portRange = DEFAULT_RANGE }: WantedPorts,
  reserve: (port: number) => boolean,
): Promise<number> {
  const { from, to } = only === undefined ? portRange : { from: only, to: only }
  for (let port = from; port <= to; port++) {
    // oxlint-disable-next-line no-await-in-loop -- the first free one is wanted
    if ((await isPortFree(port)) && reserve(port)) return port
  }
  throw new Error(`No free preview port in ${from}-${to}`)
}

export async function isPortFree(port: number): Promise<boolean> {
  const results = await Promise.all(LOOPBACK.map((host) => canListen(host, port)))
  return results.every(Boolean)
}

/** Whether a server answers with success, on whichever address it listens. */
export async function answersWell(port: number, path: string, signal: AbortSignal): Promise<boolean> {
  const ask = async (host: string) => {
    const response = await fetch(`http://${host.includes(':') ? `[${host}]` : host}:${port}${path}`, { signal })
    await response.body?.cancel()
    if (!response.ok) throw new Error(`status ${response.status}`)
  }
  return Promise.any(LOOPBACK.map(ask)).then(
    () => true,
    () => false,
  )
}

async function canListen(host: string, port: number): Promise<boolean> {
  const server = createServer()
  try {
    server.listen({ host, port, exclusive: true })
    await once(server, 'listening')
    return true
  } catch (error) {
    // A machine without this address has nobody who listens there.
    return hasErrorCode(error, 'EADDRNOTAVAIL', 'EAFNOSUPPORT')
  } finally {
    await new Promise((resolve) => server.close(resolve))
  }
}
