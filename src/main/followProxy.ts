import http from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { isLocalServer } from '@loomdesk/engine-core/web'
import type { Logger } from './platform/index.ts'

interface Connections {
  dispatch(options: { origin: string | URL }, handler: object): boolean
}

/** Where Node.js keeps the connections of `fetch`. */
const CONNECTIONS = Symbol.for('undici.globalDispatcher.1')

/** Behind a proxy, names of the world outside can be slow to fail. */
const LOOKUP_MS = 1000
const ANSWER_HOLDS_MS = 60_000

/**
 * Lets `fetch` use the proxy that the environment names, as the programs that agents start do. Servers on this machine
 * and in the network around it are asked directly, since a company's proxy seldom leads back to them.
 */
export function followProxy(env: NodeJS.ProcessEnv, log: Pick<Logger, 'error'>, isLocal = isLocalServer): void {
  const proxies = Object.entries(env).filter(([name, value]) => /^https?_proxy$/i.test(name) && value)
  if (proxies.length === 0) return
  let proxied: Connections
  try {
    const restore = http.setGlobalProxyFromEnv({
      no_proxy: env.no_proxy || env.NO_PROXY,
      // An address without a protocol is one of "http" to all other programs.
      ...Object.fromEntries(proxies.map(([name, value]) => [name, value?.replace(/^(?!.*:\/\/)/, 'http://')])),
    })
    proxied = Reflect.get(globalThis, CONNECTIONS) as Connections
    restore()
  } catch (error) {
    log.error({ err: error }, 'The proxy that the environment names cannot be used')
    return
  }

  const direct = Reflect.get(globalThis, CONNECTIONS) as Connections
  const answers = new Map<string, Promise<boolean>>()
  const askDirectly = (url: URL) => {
    const known = answers.get(url.host)
    if (known) return known
    const answer = Promise.race([isLocal(url), wait(LOOKUP_MS, false, { ref: false })])
    answers.set(url.host, answer)
    setTimeout(() => answers.delete(url.host), ANSWER_HOLDS_MS).unref()
    return answer
  }
  const connections: Connections = {
    dispatch(options, handler) {
      void askDirectly(new URL(options.origin)).then((isDirect) =>
        (isDirect ? direct : proxied).dispatch(options, handler),
      )
      return true
    },
  }
  Reflect.set(globalThis, CONNECTIONS, connections)
}
