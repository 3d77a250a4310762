/*
 * Picks the accounts whose address has the DeepSeek origin, asks for the balance of each with its
 * own key, and publishes it without windows. Accounts without a key are passed over, and a failed
 * request or an unreadable answer leaves the last published balance alone.
 */
import type { LimitEntry } from '@loomdesk/ipc/areas/usage'
import { z } from 'zod'
import { fetchJson, type ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { UsageLimits } from './usageLimits.ts'

const TIMEOUT_MS = 10_000
/**
 * Only the origin is compared, so an account with the path `/v1` matches. An address that is
 * missing or cannot be parsed does not.
 */
const ORIGIN = 'https://api.deepseek.com'

/**
 * The pattern takes `-0.5` and `12.34`. Without it, `Number` would later read an empty text as 0
 * and a word as NaN.
 */
const Balance = z.object({ total_balance: z.string().regex(/^-?\d+(?:\.\d+)?$/), currency: z.string() })
/**
 * There must be at least one balance. The first is the one that is used, and what follows it may
 * have any shape.
 */
const BalanceAnswer = z.object({ balance_infos: z.tuple([Balance], z.unknown()) })

interface Needs extends Pick<ServiceBase, 'log' | 'now'> {
  providers: Pick<ProviderStore, 'getProviderApiKey' | 'listProviders'>
  limits: Pick<UsageLimits, 'publishAccountLimits'>
}

/** Asks for the money that is left on each account of DeepSeek, which says it nowhere else. It never fails. */
export async function refreshDeepSeekBalance(
  { providers, limits, log, now }: Needs,
  signal: AbortSignal,
): Promise<void> {
  // The key of a proxy is not for DeepSeek to see.
  const accounts = providers.listProviders().filter(({ baseUrl = '' }) => URL.parse(baseUrl)?.origin === ORIGIN)
  for (const { id } of accounts) {
    try {
      const apiKey = providers.getProviderApiKey(id)
      if (!apiKey) continue
      const headers = { Authorization: `Bearer ${apiKey}`, Accept: 'application/json' }
      const balance = mapDeepSeekBalance(
        await fetchJson(`${ORIGIN}/user/balance`, { headers, timeoutMs: TIMEOUT_MS, signal }),
      )
      if (!balance) continue
      limits.publishAccountLimits({ provider: id, capturedAt: new Date(now()).toISOString(), windows: [], balance })
    } catch (error) {
      log.debug({ err: error, providerId: id }, 'failed to refresh DeepSeek balance')
    }
  }
}

function mapDeepSeekBalance(payload: unknown): LimitEntry['balance'] {
  const { data } = BalanceAnswer.safeParse(payload)
  if (!data) return undefined
  const [{ total_balance: total, currency }] = data.balance_infos
  return { amount: Number(total), currency }
}
