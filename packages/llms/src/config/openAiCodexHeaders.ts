/*
 * Builds the headers for requests to the ChatGPT back end and finds the account they are sent for.
 * An account id that was given counts first, and the access token is read when there is none.
 */
import { isRecord } from '@loomdesk/engine-shared'
import { OPENAI_CODEX_OAUTH_CONFIG } from '../oauth/codexConfig.ts'
import { decodeJwtPayload } from '../oauth/credentials.ts'

/** What the ChatGPT back end expects with every request. */
export function buildOpenAICodexHeaders({
  sessionId,
  configHeaders,
  storedHeaders,
  accountId,
  accessToken,
}: {
  sessionId: string
  configHeaders?: Record<string, string>
  storedHeaders?: Record<string, string>
  accountId?: string
  accessToken?: string
}): Record<string, string> {
  // `||` instead of `??` lets a blank id, such as ' ', fall through to the token.
  const account = accountId?.trim() || deriveOpenAICodexAccountId(accessToken)
  // Later entries win: configured headers replace stored ones, and the fixed ones below replace
  // both.
  return {
    ...storedHeaders,
    ...configHeaders,
    originator: 'tarvo',
    session_id: sessionId,
    'User-Agent': `Tarvo/${process.env.TARVO_VERSION?.trim() || '1.0.0'}`,
    ...(account && { 'ChatGPT-Account-Id': account }),
  }
}

/** Reads the account from a token. The token is not checked, since its own maker will do that. */
export function deriveOpenAICodexAccountId(accessToken: string | undefined): string | undefined {
  const payload = decodeJwtPayload(accessToken)
  if (!payload) return undefined
  const claim = payload[OPENAI_CODEX_OAUTH_CONFIG.jwtClaimPath]
  const organization: unknown = Array.isArray(payload.organizations) ? payload.organizations[0] : undefined
  // In order of preference. A failed record check leaves `false` here, which the search below
  // skips like an empty string.
  const candidates = [
    isRecord(claim) && claim.chatgpt_account_id,
    isRecord(organization) && organization.id,
    payload.chatgpt_account_id,
  ]
  return candidates.find((candidate) => typeof candidate === 'string' && candidate !== '') as string | undefined
}
