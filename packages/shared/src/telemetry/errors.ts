/*
 * Turns whatever was thrown into a few flat fields for telemetry. The text of the error is masked
 * first and shortened afterwards, since a cut could split a credential so that its pattern no
 * longer matches. Code and status appear only where the error has them.
 */
import { findHttpStatus } from '../errors/reasons.ts'
import { isRecord } from '../json/index.ts'
import { plainText } from '../json/plainText.ts'
import { createSecretMask } from '../redaction/secrets.ts'

const DEFAULT_ERROR_MESSAGE_LIMIT = 500
const MASK = '[redacted]'

/** The fields by which telemetry events describe an error. */
export interface TelemetryErrorFields {
  error_type: string
  error_message: string
  error_code?: string | number
  error_status?: number
}

export function normalizeSdkError(error: unknown, messageLimit = DEFAULT_ERROR_MESSAGE_LIMIT): TelemetryErrorFields {
  // Anything can be thrown, even a string or null; such values have no fields, and their message
  // comes from `plainText`.
  const fields = isRecord(error) ? error : {}
  const status = findHttpStatus(fields)
  const { code, message } = fields
  const text = typeof message === 'string' ? message : plainText(error)
  return {
    error_type: errorType(error),
    error_message: truncateTelemetryString(sanitizeTelemetryErrorMessage(text), messageLimit),
    ...((typeof code === 'string' || typeof code === 'number') && { error_code: code }),
    ...(status !== undefined && { error_status: status }),
  }
}

const maskSecretsOfMessage = createSecretMask(
  'api[_-]?key|access[_-]?token|refresh[_-]?token|authorization|password|secret',
  MASK,
)

/** Takes credentials and the names of people's home folders out of a message. */
export function sanitizeTelemetryErrorMessage(message: string): string {
  return maskSecretsOfMessage(message)
    .replaceAll(/(\/(?:Users|home)\/)[^/\s]+/g, `$1${MASK}`)
    .replaceAll(/([A-Za-z]:[\\/]+Users[\\/]+)[^\\/\s]+/g, `$1${MASK}`)
}

function truncateTelemetryString(text: string, limit: number): string {
  // The ellipsis counts towards the limit: with 500, a text of 600 characters keeps 499 and gains
  // "…".
  return text.length <= limit ? text : `${text.slice(0, Math.max(0, limit - 1))}…`
}

function errorType(error: unknown): string {
  const name = isRecord(error) && typeof error.name === 'string' ? error.name.trim() : ''
  // A blank name falls through to the class of the error, and a value that is no `Error` ends as
  // "Error".
  return name || (error instanceof Error && error.constructor.name) || 'Error'
}
