import { isRecord, parseJson } from '@loomdesk/engine-shared'

/** What a sign-in leaves, and each refresh after it. */
export interface OAuthCredentials {
  access: string
  /** Most services take it once: whoever spends it stores the next one, or the person is signed out. */
  refresh: string
  /** When the access token ends, in milliseconds since the epoch. */
  expires: number
  accountId?: string
  email?: string
  metadata?: { provider: string; [name: string]: unknown }
}

export function isCredentialLikelyExpired({ expires }: Pick<OAuthCredentials, 'expires'>, bufferMs: number): boolean {
  return expires - Math.max(bufferMs, 0) <= Date.now()
}

/** Reads what a token says. The signature is for its own maker to check. */
export function decodeJwtPayload(token: string | undefined): Record<string, unknown> | undefined {
  const [, payload, signature, ...others] = (token ?? '').trim().split('.')
  if (!payload || signature === undefined || others.length > 0) return undefined
  const value = parseJson(Buffer.from(payload, 'base64url').toString('utf8'))
  return isRecord(value) ? value : undefined
}

export function readExpiryFromToken(token: string | undefined): number | undefined {
  const exp = decodeJwtPayload(token)?.exp
  return typeof exp === 'number' && Number.isFinite(exp) && exp > 0 ? exp * 1000 : undefined
}
