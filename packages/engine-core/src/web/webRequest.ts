import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http'
import https from 'node:https'
import { webLookup } from './networkGuard.ts'

interface WebRequest {
  method?: 'GET' | 'POST'
  headers?: OutgoingHttpHeaders
  body?: string
  signal: AbortSignal
}

/**
 * Sends a request to an address that a person or a program has named. It may be one of this machine, but no name may lead there.
 * Redirects are answered, and not followed.
 */
export function sendWebRequest(url: URL, { body, ...options }: WebRequest): Promise<IncomingMessage> {
  const { request, Agent } = url.protocol === 'https:' ? https : http
  // Of its own, since nobody has judged the connections that others keep open.
  const agent = new Agent({ lookup: webLookup(url), autoSelectFamily: true })
  return new Promise((resolve, reject) => {
    request(url, { agent, ...options }, resolve)
      .on('error', reject)
      .end(body)
  })
}
