import type { PromptCacheDiagnosis, PromptCacheMetrics, RateLimitWindow } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import type { TokenUsage } from './metrics.ts'

/** One limit of an account. */
export interface LimitWindow extends RateLimitWindow {
  /** The provider's name for it, such as that of the only model that it counts for. */
  label?: string
}

/** What is known of an account's limits. */
export interface LimitEntry {
  /** Whether the account was asked for them, or the engine has read them beside an answer. */
  scope: 'account' | 'engine'
  /** The provider record for "account", the service that has answered for "engine". */
  provider: string
  /** The provider record for "engine", unless an older version has stored the entry. */
  account?: string
  /** In ISO 8601. */
  capturedAt: string
  windows: LimitWindow[]
  /** They count what a plan includes, not how fast requests may follow one another. */
  planQuota?: boolean
  planName?: string
  /** What is left of money paid in advance. */
  balance?: { amount: number; currency: string }
}

/** What the turns of a month took that belong together. */
export interface MonthTotals extends TokenUsage {
  /** The service, as "groq". */
  provider: string
  model?: string
  costApplies: boolean
}

export interface UsageOverview {
  metricsEnabled: boolean
  /** As "2026-10", in UTC. */
  month: string
  /** By tokens, most first. */
  providers: MonthTotals[]
  models: MonthTotals[]
  /** The limits of the session's account: one entry, or none. */
  limits: LimitEntry[]
  maxUsedPercent?: number
  /** The service of the session's account. */
  activeProvider?: string
}

/** Month totals with what they would cost by the prices that a person has entered for the account. */
export interface EstimatedTotals extends MonthTotals {
  inputPricePerMillion?: number
  outputPricePerMillion?: number
  costCurrency?: string
  estimatedCost?: number
}

/** What an account is charged for: its use, nothing, because it is a server of one's own, or a plan. */
export type Billing = 'api' | 'local' | 'subscription'

export interface ProviderUsage {
  id: string
  name: string
  engineId: string
  billing: Billing
  limits?: LimitEntry
  totals: EstimatedTotals
  models: EstimatedTotals[]
  /** In tokens. */
  monthlyTokenLimit?: number
}

export interface UsageReport {
  metricsEnabled: boolean
  /** As "2026-10", in UTC. */
  month: string
  providers: ProviderUsage[]
  /** Since the application has started. */
  promptCache: { metrics: PromptCacheMetrics; latest?: PromptCacheDiagnosis }
}

const reading = { permission: LOCAL, remote: 'providers:read' } as const

export const usageChannels = {
  'usage:overview': channel(
    reading,
    z.strictObject({ sessionId: z.string().min(1).nullish() }),
  ).answers<UsageOverview>(),
  'usage:report': channel(reading, z.undefined()).answers<UsageReport>(),
  /** Asks the session's model what has used the most in the conversation, and what would need less. */
  'session:advise': channel(
    { permission: LOCAL, remote: ofSession('send') },
    SessionInput.extend({
      /** The session's own provider and model, so that no other account is charged. */
      providerId: z.string().min(1),
      modelId: z.string().min(1),
      /** What the answer may cost. Refused when the session may not spend as much any more. */
      sessionCostCeilingUsd: z.number().nonnegative().optional(),
    }),
  ).answers<{ text: string }>(),
} satisfies ChannelArea<'session' | 'usage'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof usageChannels> {}
}
