/*
 * Fetches a web address for a monitor and returns its whole body as text. A failed request, a
 * status outside 200 to 299 or a connection lost midway becomes a `SourceUnavailableError`, while
 * a body over the size limit throws a plain `Error`.
 */
import type { IncomingMessage } from 'node:http'
import { sendWebRequest } from '@loomdesk/engine-core/web'
import { formatError } from '@loomdesk/engine-shared'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

const TIMEOUT_MS = 30_000
const MAX_BYTES = 10_000_000

const headers = { 'user-agent': 'Mozilla/5.0 (compatible; LoomDesk)' }

/** Answers what stands at a web address, as it is. Redirects are refused. */
export async function requestText(url: URL, signal: AbortSignal): Promise<string> {
  const within = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)])
  const response = await sendWebRequest(url, { headers, signal: within }).catch((error: unknown) => {
    throw new SourceUnavailableError(formatError(error), { cause: error })
  })
  try {
    const { statusCode = 0 } = response
    if (statusCode < 200 || statusCode > 299) {
      throw new SourceUnavailableError(`Monitor poll returned HTTP ${statusCode}`)
    }
    return await readAll(response)
  } finally {
    // Runs after a refused status too, where nobody has read the body.
    response.destroy()
  }
}

async function readAll(response: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  try {
    for await (const chunk of response) {
      chunks.push(chunk)
      size += chunk.length
      if (size > MAX_BYTES) break
    }
  } catch (error) {
    // The connection was lost in the middle.
    throw new SourceUnavailableError(formatError(error), { cause: error })
  }
  // Thrown outside the `try`, whose `catch` would turn it into a `SourceUnavailableError`. Exactly
  // 10,000,000 bytes still pass.
  if (size > MAX_BYTES) throw new Error(`The polled source is larger than ${MAX_BYTES / 1e6} MB.`)
  // Joined before decoding, as a character may be split between two chunks.
  return Buffer.concat(chunks).toString('utf8')
}
