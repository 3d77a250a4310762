import { isRecord, parseJson } from '@loomdesk/engine-shared'

/** What a sign-in service has answered in place of tokens. */
export abstract class OAuthTokenError extends Error {
  readonly status: number | undefined
  /** As OAuth names it, such as "invalid_grant". */
  readonly errorCode: string | undefined

  constructor(message: string, { status, errorCode }: { status?: number; errorCode?: string } = {}) {
    super(message)
    this.status = status
    this.errorCode = errorCode
  }

  /** The sign-in has ended for good: another attempt with the same refresh token helps nobody. */
  abstract isLikelyInvalidGrant(): boolean

  protected matches(codes: RegExp, messages: RegExp): boolean {
    if (this.errorCode !== undefined && codes.test(this.errorCode)) return true
    return [400, 401, 403].includes(this.status ?? 0) && messages.test(this.message)
  }
}

export interface OAuthProblem {
  code?: string
  message?: string
}

export function parseOAuthError(text: string): OAuthProblem {
  return parseOAuthErrorPayload(parseJson(text))
}

export function parseOAuthErrorPayload(body: unknown): OAuthProblem {
  if (!isRecord(body)) return {}
  const nested = isRecord(body.error) ? body.error : {}
  // OpenAI's type only says that the request was wrong, its code that the sign-in has ended.
  const code = [body.error, nested.code, nested.type].find(isText)
  const message = [body.error_description, body.message, nested.message].find(isText)
  return { ...(code !== undefined && { code }), ...(message !== undefined && { message }) }
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

/** Services leave fields empty that they don't fill. */
export function readText(value: unknown): string | undefined {
  return isText(value) && value !== '' ? value : undefined
}
