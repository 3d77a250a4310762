import { JSONParseError, TypeValidationError } from '@ai-sdk/provider'
import {
  type FinishEvent,
  formatError,
  formatRequestError,
  isContextOverflow,
  isRecord,
  maskSecrets,
  parseRetryAfter,
  sanitizeTelemetryErrorMessage,
  parseJson,
} from '@loomdesk/engine-shared'
import { readPlanLimit } from './planLimit.ts'

/** Statuses of the failures that a provider reports inside a stream, where only their type is named. */
const STATUS_OF_TYPE: Readonly<Record<string, number>> = {
  invalid_request_error: 400,
  authentication_error: 401,
  permission_error: 403,
  not_found_error: 404,
  rate_limit_error: 429,
  api_error: 500,
  overloaded_error: 529,
}

export const INCOMPLETE_ANSWER = 'The connection was closed before the answer was complete.'
/** Web pages and other services answer any request with a success. */
export const NO_MODEL_ANSWER =
  'The address of the provider answers, but not as a model does. Check the address: it often ends with "/v1".'
const PLAN_USED_UP = 'The plan is used up for now.'
const CONTEXT_OVERFLOW = "The conversation is too long for the model's context window"
const REDACTED = '[redacted]'
/** In characters. */
const LONGEST_REASON = 500
const UNREADABLE_ANSWER = 'The provider has sent something that cannot be read as an answer.'

const AUTHENTICATION_FAILURE =
  /\bHTTP 401\b|\b(?:authentication_error|invalid_api_key)\b|\bunauthori[sz]ed\b|\b(?:invalid|incorrect) api key\b/i

/** Says in one line what went wrong with an HTTP request, or nothing when it was something else. */
export function describeHttpFailure(error: unknown): string | undefined {
  if (!isRecord(error)) return undefined
  const type = extractErrorType(error)
  const { statusCode, url } = error
  if (typeof statusCode !== 'number' || !Number.isFinite(statusCode)) return type
  const host = typeof url === 'string' && URL.canParse(url) ? new URL(url).host : ''
  return `HTTP ${statusCode}${type ? ` (${type})` : ''}${host ? ` from ${host}` : ''}`
}

export function describeRedirect(location: string, url: string): string {
  const origin = URL.parse(location, url)?.origin ?? 'another one'
  return `The address of the provider points to ${origin}. Check the address, and enter the one that answers itself.`
}

/** What the provider calls the failure. */
function extractErrorType(error: unknown): string | undefined {
  const body = isRecord(error) ? readBody(error.responseBody) : undefined
  for (const source of [error, body]) {
    const type = isRecord(source) && isRecord(source.error) ? source.error.type : undefined
    if (typeof type === 'string' && type.trim() !== '') return type
  }
  return undefined
}

/** The end of an answer that failed, without what must stay secret. */
export function describeFailure(thrown: unknown, secrets: readonly string[]): FinishEvent {
  const error = findReportedError(thrown)
  const fields = isRecord(error) ? error : {}
  const planLimit = readPlanLimit(readBody(fields.responseBody) ?? error)
  if (planLimit) return { type: 'finish', reason: 'error', error: PLAN_USED_UP, status: 402, ...planLimit }
  const headers = isRecord(fields.responseHeaders) ? fields.responseHeaders : {}
  const reported = [fields.statusCode, fields.code, STATUS_OF_TYPE[String(fields.type)]].find(isFailureStatus)
  // Google refuses a wrong key as it does a malformed request.
  const status = String(fields.responseBody).includes('API_KEY_INVALID') ? 401 : reported
  return {
    type: 'finish',
    reason: 'error',
    error: describeInWords(error, fields, secrets),
    status,
    retryAfterMs: parseRetryAfter(headers['retry-after'], Date.now()),
  }
}

/** All that the provider itself said, for the log. */
export function readProviderMessage(error: unknown, secrets: readonly string[]): string {
  return withoutSecrets(readWords(error), secrets).slice(0, 2_000)
}

function withoutSecrets(text: string, secrets: readonly string[]): string {
  return sanitizeTelemetryErrorMessage(maskSecrets(text, secrets, REDACTED))
}

function readWords(error: unknown): string {
  return isRecord(error) && typeof error.responseBody === 'string' ? error.responseBody : formatError(error)
}

/** Whether a run failed because the provider refused its credentials. */
export function isLikelyAuthError(error: unknown): boolean {
  const fields = isRecord(error) ? error : {}
  return [fields.status, fields.statusCode].includes(401) || AUTHENTICATION_FAILURE.test(formatError(error))
}

/** What an endpoint says went wrong, also where its adapter does not know the form in which it says so. */
function findReportedError(error: unknown): unknown {
  const answer = TypeValidationError.isInstance(error) ? error.value : undefined
  return isRecord(answer) && isRecord(answer.error) ? answer.error : error
}

function describeInWords(
  error: unknown,
  { url, statusCode, responseBody }: Record<string, unknown>,
  secrets: readonly string[],
): string {
  // A failure inside a stream names no address.
  const httpFailure = url !== undefined && isFailureStatus(statusCode) && describeHttpFailure(error)
  if (httpFailure) {
    const reason = withoutSecrets(findSentence(responseBody), secrets).slice(0, LONGEST_REASON)
    const failure = reason ? `${httpFailure}: ${reason}` : httpFailure
    return isContextOverflow(readWords(error)) ? `${CONTEXT_OVERFLOW}: ${failure}` : failure
  }
  // The answer had begun well.
  if (statusCode === 200) return INCOMPLETE_ANSWER
  // Their messages hold all that was sent, and each rule that it breaks.
  if (TypeValidationError.isInstance(error) || JSONParseError.isInstance(error)) return UNREADABLE_ANSWER
  return maskSecrets(formatRequestError(error), secrets, REDACTED)
}

/** Where an answer gives the reason for a refusal. A web page gives none. */
function findSentence(responseBody: unknown): string {
  const body = readBody(responseBody)
  const { error, message, detail } = isRecord(body) ? body : {}
  const sentence = [isRecord(error) ? error.message : error, message, detail].find((text) => typeof text === 'string')
  return typeof sentence === 'string' ? sentence.trim() : ''
}

function isFailureStatus(status: unknown): status is number {
  return typeof status === 'number' && status >= 400 && status < 600
}

function readBody(body: unknown): unknown {
  return typeof body === 'string' ? parseJson(body) : body
}
