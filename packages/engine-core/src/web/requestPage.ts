import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import { PassThrough, pipeline } from 'node:stream'
import { createBrotliDecompress, createGunzip } from 'node:zlib'
import { assertUrlAllowed, guardedLookup, type Network } from './networkGuard.ts'
import type { Page } from './pageText.process.ts'

const MAX_REDIRECTS = 10
const MAX_BODY_MB = 10

/** Sites refuse clients without a name, and some have their pages without markup, too. */
const headers = {
  'user-agent': 'Mozilla/5.0 (compatible; LoomDesk)',
  accept: 'text/markdown, text/html;q=0.9, */*;q=0.8',
  'accept-encoding': 'gzip, br',
}

const textTypes = /^(?:text\/|$)|[/+](?:json|ndjson|xml|javascript|yaml|toml)\b/i

interface PageRequest {
  signal: AbortSignal | undefined
  network: Network
  /** Asked where a page has moved to another site. */
  mayFollow: (url: URL) => boolean
}

/** Loads a text from the web, also when it has moved. */
export async function requestPage(url: URL, request: PageRequest, redirects = 0): Promise<Omit<Page, 'prompt'>> {
  const response = await send(url, request)
  const { statusCode = 0, statusMessage } = response
  const { location, 'content-type': contentType = '' } = response.headers
  try {
    if (statusCode >= 300 && statusCode < 400 && location !== undefined) {
      if (redirects === MAX_REDIRECTS) throw new Error('The page redirects again and again.')
      const target = new URL(location, url)
      if (target.host !== url.host && !request.mayFollow(target)) {
        throw new Error(`The page has moved to another site, which has to be allowed: fetch ${target.href}`)
      }
      return await requestPage(target, request, redirects + 1)
    }
    if (statusCode >= 300) throw new Error(`The server answered "${statusCode} ${statusMessage}".`)
    if (!textTypes.test(contentType)) throw new Error(`This is not a text, but "${contentType}".`)
    return { address: url.href, contentType, body: await readBody(response) }
  } finally {
    response.destroy()
  }
}

async function send(url: URL, { signal, network }: PageRequest): Promise<IncomingMessage> {
  if (!/^https?:$/.test(url.protocol)) throw new Error(`Only web addresses can be fetched, and not ${url.href}`)
  assertUrlAllowed(url, network)
  const { request, Agent } = url.protocol === 'https:' ? https : http
  // Of its own, since nobody has judged the connections that others keep open.
  const agent = new Agent({ lookup: guardedLookup(url, network), autoSelectFamily: true })
  return new Promise((resolve, reject) => {
    request(url, { agent, headers, signal }, resolve).on('error', reject).end()
  })
}

async function readBody(response: IncomingMessage): Promise<Buffer> {
  const decoder = createDecoder(response.headers['content-encoding'])
  // Whatever ends one of them early ends the other. The loop hears of it.
  pipeline(response, decoder, () => {})
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of decoder) {
    chunks.push(chunk)
    size += chunk.length
    if (size > MAX_BODY_MB * 1e6) throw new Error(`The page is larger than ${MAX_BODY_MB} MB.`)
  }
  return Buffer.concat(chunks)
}

function createDecoder(encoding: string | undefined) {
  if (encoding === 'gzip') return createGunzip()
  return encoding === 'br' ? createBrotliDecompress() : new PassThrough()
}
