import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'
import https from 'node:https'
import { assertNoLocalName, isLocalUrl, webLookup } from './networkGuard.ts'

interface WebRequest {
  method?: 'GET' | 'POST'
  headers?: OutgoingHttpHeaders
  body?: string
  signal: AbortSignal
  /** Of a proxy that leads out of the local network. */
  proxyUrl?: string | undefined
}

/**
 * Sends a request to an address that a person or a program has named. It may be one of this machine, but no name may lead there.
 * Redirects are answered, and not followed.
 */
export async function sendWebRequest(url: URL, { body, proxyUrl, ...options }: WebRequest): Promise<IncomingMessage> {
  const { request, Agent } = url.protocol === 'https:' ? https : http
  const isProxied = proxyUrl !== undefined && !isLocalUrl(url)
  // The proxy looks names up by itself, perhaps on this very machine.
  if (isProxied) await assertNoLocalName(url)
  // Of its own, since nobody has judged the connections that others keep open.
  const agent = new Agent(
    isProxied
      ? { proxyEnv: { HTTP_PROXY: proxyUrl, HTTPS_PROXY: proxyUrl } }
      : { lookup: webLookup(url), autoSelectFamily: true },
  )
  return new Promise((resolve, reject) => {
    request(url, { agent, ...options }, resolve)
      .on('error', reject)
      .end(body)
  })
}
