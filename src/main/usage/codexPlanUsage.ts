/*
 * Asks the usage endpoint about each signed-in Codex account, one after the other, and publishes
 * the windows it can read as that account's limits. An account whose request fails, or whose
 * answer holds no readable window, publishes nothing, so what was known of it stays.
 */
import { deriveOpenAICodexAccountId, OPENAI_CODEX_OAUTH_CONFIG } from '@loomdesk/engine-llms'
import { isRecord } from '@loomdesk/engine-shared'
import type { LimitWindow } from '@loomdesk/ipc/areas/usage'
import { fetchJson, type ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { UsageLimits } from './usageLimits.ts'

const TIMEOUT_MS = 10_000
/** Windows that other plans have as well, by their length in seconds. */
const KNOWN_WINDOWS = new Map([
  [18_000, 'unified-5h'],
  [604_800, 'unified-7d'],
])

interface Needs extends Pick<ServiceBase, 'log' | 'now'> {
  providers: Pick<ProviderStore, 'listProviders' | 'resolveApiKey' | 'waitsForSignIn'>
  limits: Pick<UsageLimits, 'publishAccountLimits'>
}

/** Asks how much of each ChatGPT plan is used, wherever the person has used it. It never fails. */
export async function refreshOpenAICodexPlanUsage(
  { providers, limits, log, now }: Needs,
  signal: AbortSignal,
): Promise<void> {
  for (const { id, type } of providers.listProviders()) {
    if (type !== 'openai-codex-oauth' || providers.waitsForSignIn(id)) continue
    // The try is inside the loop so that an expired sign-in or a timeout of one account does not
    // keep the next from being asked.
    try {
      const key = await providers.resolveApiKey(id)
      const accountId = deriveOpenAICodexAccountId(key)
      const headers = {
        Authorization: `Bearer ${key}`,
        Accept: 'application/json',
        ...(accountId && { 'ChatGPT-Account-Id': accountId }),
      }
      const usage = await fetchJson(OPENAI_CODEX_OAUTH_CONFIG.planUsageEndpoint, {
        headers,
        timeoutMs: TIMEOUT_MS,
        signal,
      })
      // An answer of another shape counts as one without slots, and ends at the check for windows
      // below.
      const { rate_limit: slots, plan_type: plan } = isRecord(usage) ? usage : {}
      // The slot `primary_window` is passed on as `primary`. Entries that are no window become an
      // empty list, which flatMap drops.
      const windows = Object.entries(isRecord(slots) ? slots : {}).flatMap(
        ([name, raw]) => codexWindow(name.replace('_window', ''), raw) ?? [],
      )
      if (windows.length === 0) continue
      const planName = typeof plan === 'string' && plan ? plan[0]!.toUpperCase() + plan.slice(1) : undefined
      const capturedAt = new Date(now()).toISOString()
      limits.publishAccountLimits({ provider: id, capturedAt, windows, planQuota: true, planName })
    } catch (error) {
      log.debug({ err: error, providerId: id }, 'failed to refresh Codex plan usage')
    }
  }
}

/** Reads one window of a plan. Nothing when it is none. */
export function codexWindow(slot: string, raw: unknown): LimitWindow | undefined {
  if (!isRecord(raw) || typeof raw.used_percent !== 'number') return undefined
  const { used_percent: used, limit_window_seconds: length, reset_at: reset } = raw
  // A missing, zero, negative or infinite length is unknown; others are rounded, since the known
  // lengths are matched exactly.
  const seconds = typeof length === 'number' && length > 0 && Number.isFinite(length) ? Math.round(length) : undefined
  // 18000 seconds give `unified-5h` whatever the slot, while 3600 in the primary slot give
  // `codex-window-primary-3600`. The slot keeps apart two windows of the same unlisted length. A
  // numeric reset is in seconds, hence the factor of 1000.
  return {
    id: KNOWN_WINDOWS.get(seconds ?? 0) ?? `codex-window-${slot}-${seconds ?? 'unknown'}`,
    unit: 'window',
    usedPercent: Math.min(100, Math.max(0, used)),
    resetsAt: typeof reset === 'number' ? new Date(reset * 1000).toISOString() : readText(reset),
  }
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}
