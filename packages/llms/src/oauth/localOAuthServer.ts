import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'

interface Options {
  /** It listens on the first that is free. */
  ports: readonly number[]
  callbackPath: string
  /** Nobody but the sign-in that was started here knows it. */
  expectedState: string
  timeoutMs: number
}

/** What the browser brings back from a sign-in. */
interface OAuthCallback {
  code?: string
  state: string
  error?: string
  /** Who has given the code, where the service says it. */
  issuer?: string
}

interface LocalOAuthServer {
  /** Empty when no port was free. */
  callbackUrl: string
  /** Resolves with null when the time is over or the server was closed. */
  waitForCallback(): Promise<OAuthCallback | null>
  close(): void
}

/** Waits on this machine for the browser to come back from a sign-in. */
export async function startLocalOAuthServer(options: Options): Promise<LocalOAuthServer> {
  const { ports, callbackPath, expectedState, timeoutMs } = options
  const callback = Promise.withResolvers<OAuthCallback | null>()

  const server = await listenOnFreePort(ports, (request, response) => {
    const { pathname, searchParams } = URL.parse(request.url ?? '/', 'http://localhost') ?? new URL('http://localhost')
    // Any page and any program on this machine can send requests here.
    const isExpected = pathname === callbackPath && searchParams.get('state') === expectedState
    response.writeHead(isExpected ? 200 : 404, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' })
    response.end(isExpected ? 'You can close this page and go back to the application.' : 'Not found')
    if (!isExpected) return
    const [code, error, issuer] = ['code', 'error', 'iss'].map((name) => searchParams.get(name))
    callback.resolve({
      state: expectedState,
      ...(code && { code }),
      ...(error && { error }),
      ...(issuer && { issuer }),
    })
  })
  const timer = setTimeout(() => callback.resolve(null), timeoutMs)

  return {
    callbackUrl: server ? `http://127.0.0.1:${(server.address() as AddressInfo).port}${callbackPath}` : '',
    waitForCallback: () => callback.promise,
    close() {
      clearTimeout(timer)
      callback.resolve(null)
      server?.close()
    },
  }
}

async function listenOnFreePort(ports: readonly number[], listener: RequestListener): Promise<Server | undefined> {
  for (const port of ports) {
    const server = createServer(listener)
    try {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject).listen(port, '127.0.0.1', resolve)
      })
      return server
    } catch (error) {
      // Windows reserves ports for itself.
      if (!hasErrorCode(error, 'EADDRINUSE', 'EACCES')) throw error
    }
  }
  return undefined
}
