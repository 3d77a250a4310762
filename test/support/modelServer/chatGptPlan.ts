/*
 * Puts stricter rules in front of `responses`: a request that breaks one ends in a `RequestFault`,
 * and the others are read and answered as there. Beside that it serves the plan's list of models
 * and usage, and finds out which account a request belongs to.
 */
import { isRecord } from '@loomdesk/engine-shared'
import { type JsonObject, listOf, type ModelApi, parseInput, textOf } from './api.ts'
import { RequestFault } from './conversation.ts'
import type { ModelRequest } from './modelServer.ts'
import { responses } from './responses.ts'

const ROOT = '/backend-api'
export const PLAN_PATH = `${ROOT}/codex/responses`

/** Where OpenAI's tokens name the account. */
const CLAIM = 'https://api.openai.com/auth'

const FIELDS =
  'model instructions input tools tool_choice parallel_tool_calls reasoning store stream include service_tier prompt_cache_key text'

/** What the models of a ChatGPT plan speak: OpenAI's own form, with less in it. */
export const chatGptPlan: ModelApi = {
  ...responses,
  readTurns(body, account) {
    // Only the first unknown field is named in the refusal.
    const unknown = Object.keys(body).find((name) => !FIELDS.split(' ').includes(name))
    if (unknown) throw new RequestFault(`Unsupported parameter: ${unknown}`)
    if (!textOf(body.instructions)) throw new RequestFault('Instructions are required')
    // Leaving `store` out is refused as well.
    if (body.store !== false) throw new RequestFault('Store must be set to false')
    if (listOf(body.input).some(({ role }) => role === 'system')) {
      throw new RequestFault('System messages are not allowed')
    }
    return responses.readTurns(body, account)
  },
}

/** What the service says of the plan beside its models' answers. */
export const planPages: Readonly<Record<string, () => JsonObject>> = {
  [`${ROOT}/codex/models`]: () => ({
    models: [
      {
        slug: 'gpt-6-sol',
        display_name: 'GPT-6 Sol',
        visibility: 'list',
        context_window: 272_000,
        supported_reasoning_levels: [{ effort: 'low' }, { effort: 'medium' }, { effort: 'high' }],
      },
    ],
  }),
  // A function, so that the reset times are counted from the moment of the request.
  [`${ROOT}/wham/usage`]: () => ({
    plan_type: 'plus',
    rate_limit: {
      primary_window: { used_percent: 42, limit_window_seconds: 18_000, reset_at: inSeconds(3600) },
      secondary_window: { used_percent: 7, limit_window_seconds: 604_800, reset_at: inSeconds(86_400) },
    },
  }),
}

/**
 * Unix time in whole seconds, that many seconds from now.
 */
function inSeconds(seconds: number): number {
  return Math.floor(Date.now() / 1000) + seconds
}

/** Whose plan pays for a request. */
export function readAccount({ headers, path }: ModelRequest): string | undefined {
  // Requests to other paths have no account and skip the checks below.
  if (path !== PLAN_PATH) return undefined
  // The middle of a JWT's three dotted parts holds its claims as base64url JSON. A missing or
  // unreadable token yields no record, so the account stays empty and the request is refused.
  const claims = parseInput(Buffer.from(textOf(headers.authorization?.split('.')[1]), 'base64url').toString())
  const claim = isRecord(claims) ? claims[CLAIM] : undefined
  const account = isRecord(claim) ? textOf(claim.chatgpt_account_id) : ''
  // The header has to repeat the account that the token names.
  if (!account || headers['chatgpt-account-id'] !== account)
    throw new RequestFault('The account is not that of the key.')
  if (!headers.originator || !headers.session_id) throw new RequestFault('Which program is this?')
  return account
}
