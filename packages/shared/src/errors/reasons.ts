import { isRecord } from '../json/index.ts'

/** Each reason with its usual kind of cause. */
export const REASON_CAUSE = {
  timeout: 'network',
  connection_closed: 'network',
  unavailable: 'service',
  invalid_response: 'service',
  rate_limited: 'limit',
  quota_exceeded: 'limit',
  unauthorized: 'access',
  forbidden: 'access',
  invalid_input: 'input',
  not_found: 'input',
  aborted: 'user',
  unknown: 'internal',
} as const

export type ErrorReason = keyof typeof REASON_CAUSE
export type ErrorCause = (typeof REASON_CAUSE)[ErrorReason]

const REASON_OF_STATUS = new Map<unknown, ErrorReason>([
  [400, 'invalid_input'],
  [401, 'unauthorized'],
  [402, 'quota_exceeded'],
  [403, 'forbidden'],
  [404, 'not_found'],
  [408, 'timeout'],
  [413, 'invalid_input'],
  [422, 'invalid_input'],
  [429, 'rate_limited'],
])

/** Codes of the operating system and of Node.js' HTTP client. */
const REASON_OF_CODE = new Map<unknown, ErrorReason>([
  ['ETIMEDOUT', 'timeout'],
  ['UND_ERR_CONNECT_TIMEOUT', 'timeout'],
  ['UND_ERR_HEADERS_TIMEOUT', 'timeout'],
  ['UND_ERR_BODY_TIMEOUT', 'timeout'],
  ['ECONNRESET', 'connection_closed'],
  ['EPIPE', 'connection_closed'],
  ['UND_ERR_SOCKET', 'connection_closed'],
  ['ECONNREFUSED', 'unavailable'],
  ['EHOSTUNREACH', 'unavailable'],
  ['ENETUNREACH', 'unavailable'],
  ['ENOTFOUND', 'unavailable'],
  ['EAI_AGAIN', 'unavailable'],
])

const REASON_OF_NAME = new Map<unknown, ErrorReason>([
  ['AbortError', 'aborted'],
  ['TimeoutError', 'timeout'],
])

/** For failures of which only the sentence is left. */
const REASON_OF_MESSAGE: [RegExp, ErrorReason][] = [
  [/rate.?limit|too many requests/i, 'rate_limited'],
  [/timed? ?out|deadline exceeded/i, 'timeout'],
  [/overloaded|service unavailable|bad gateway/i, 'unavailable'],
  [/socket hang up|connection (?:was )?(?:closed|reset|lost)|^terminated$/i, 'connection_closed'],
  [/unauthori[sz]ed|invalid api key/i, 'unauthorized'],
]

/** Finds out why something failed, from whatever was thrown. Causes are looked at too, since wrappers say little. */
export function reasonFromUnknown(error: unknown): ErrorReason {
  let cause = error
  for (let depth = 0; depth < 5 && isRecord(cause); depth++) {
    const reason = reasonOfFields(cause)
    if (reason) return reason
    cause = cause.cause
  }
  const message = isRecord(error) ? error.message : error
  if (typeof message !== 'string') return 'unknown'
  return REASON_OF_MESSAGE.find(([pattern]) => pattern.test(message))?.[1] ?? 'unknown'
}

function reasonOfFields(error: Record<string, unknown>): ErrorReason | undefined {
  const status = findHttpStatus(error)
  if (status !== undefined && status >= 500) return 'unavailable'
  return REASON_OF_STATUS.get(status) ?? REASON_OF_CODE.get(error.code) ?? REASON_OF_NAME.get(error.name)
}

/** The HTTP status of an error, under whichever name its library gives it. */
export function findHttpStatus({ status, statusCode, responseStatus }: Record<string, unknown>): number | undefined {
  return [status, statusCode, responseStatus].find((value) => typeof value === 'number')
}
