import {
  createStructuredError,
  type FinishEvent,
  formatRequestError,
  isRecord,
  parseRetryAfter,
  type StructuredError,
} from '@loomdesk/engine-shared'
import { ReliabilityError } from './reliabilityError.ts'

/** The codes of a failed connection, as they stand in messages. */
const CONNECTION_CODE = /\b(?:E(?:AI_AGAIN|CONN|HOST|NET|NOTFOUND|PIPE|TIMEDOUT)|UND_ERR_)\w*/

/** Says in the fields of a "finish" event what went wrong, whichever client of a provider threw the error. */
export function describeFailure(error: unknown): Pick<FinishEvent, 'error' | 'status' | 'retryAfterMs'> {
  const fields = isRecord(error) ? error : {}
  const headers = isRecord(fields.responseHeaders) ? fields.responseHeaders : {}
  return {
    error: formatRequestError(error),
    status: [fields.status, fields.statusCode].find((status) => typeof status === 'number'),
    retryAfterMs: parseRetryAfter(fields.retryAfterMs ?? headers['retry-after'], Date.now()),
  }
}

/** Classifies the failure of a provider. Its HTTP status is kept for `httpStatus`. */
export function normalizeProviderError(error: unknown): StructuredError {
  if (error instanceof ReliabilityError) return error.structured
  const { error: message = '', status, retryAfterMs } = describeFailure(error)
  const code = CONNECTION_CODE.exec(message)?.[0]
  return createStructuredError(
    { message, status, code, cause: error },
    { scope: 'provider', message, retryAfterMs, safeMetadata: { httpStatus: status } },
  )
}

/** Whether a message is about a connection that never came about. */
export function isConnectionFailure(message: string): boolean {
  return CONNECTION_CODE.test(message)
}

export function httpStatus(error: StructuredError): number | undefined {
  const { httpStatus: status } = error.safeMetadata
  return typeof status === 'number' ? status : undefined
}

/** Whether the provider refused the credentials. The same request would be refused again. */
export function isAuthenticationFailure(error: StructuredError): boolean {
  return error.reasonCode === 'unauthorized' || error.reasonCode === 'forbidden'
}
