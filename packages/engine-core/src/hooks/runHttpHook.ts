import type { IncomingMessage } from 'node:http'
import { formatError } from '@loomdesk/engine-shared'
import { sendWebRequest } from '../web/index.ts'
import { readHookAnswer } from './hookControl.ts'
import type { HttpTarget } from './hookTarget.ts'
import { completeLimits, type HookLimits, type HookResult } from './runHook.ts'

export interface HttpHookRules {
  /** Asked before an address gets anything. Throws for one that may not. */
  urlGuard?: (url: URL) => void | Promise<void>
  /** How requests leave this machine. */
  networkPolicy?: { proxyUrl?: string }
}

/** Asks a hook behind an address. It never fails: the result says how it went. */
export async function runHttpHook(
  { url, headers }: HttpTarget,
  payload: string,
  rules: HookLimits & HttpHookRules,
  signal: AbortSignal,
): Promise<HookResult> {
  const { timeoutMs, outputLimitBytes } = completeLimits(rules)
  const timeout = AbortSignal.timeout(timeoutMs)
  try {
    const address = new URL(url)
    await rules.urlGuard?.(address)
    const response = await sendWebRequest(address, {
      method: 'POST',
      headers: { ...headers, 'content-type': 'application/json', 'content-length': Buffer.byteLength(payload) },
      body: payload,
      signal: AbortSignal.any([signal, timeout]),
      proxyUrl: rules.networkPolicy?.proxyUrl,
    })
    try {
      const { statusCode = 0 } = response
      // The headers are for this address alone, so a redirect is none to follow.
      if (statusCode < 200 || statusCode > 299) throw new Error(`The hook answered HTTP ${statusCode}.`)
      const output = await readResponseBody(response, outputLimitBytes)
      return { status: 'completed', ...readHookAnswer(output), output }
    } finally {
      response.destroy()
    }
  } catch (error) {
    if (signal.aborted) return { status: 'stopped', output: '' }
    if (timeout.aborted) return { status: 'timed_out', error: `no end within ${timeoutMs / 1000} s`, output: '' }
    return { status: 'failed', error: formatError(error), output: '' }
  }
}

/** Refuses an answer that is too long. Cut, it could say something else. */
async function readResponseBody(response: IncomingMessage, limit: number): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    size += chunk.length
    if (limit > 0 && size > limit) throw new Error(`Hook HTTP output exceeded ${limit} bytes`)
  }
  return Buffer.concat(chunks).toString('utf8')
}
