import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** Turns the recording on. What was recorded before stays when it is turned off again. */
export const metricsEnabled = setting('metrics.enabled', { schema: z.boolean(), default: false })

/** How many days the history goes back. Without a number it keeps everything. */
export const metricsRetentionDays = setting('metrics.retentionDays', {
  schema: z.number().positive().max(100_000),
})

/** What some turns took. */
export interface TokenUsage {
  tokensIn: number
  tokensOut: number
  cacheReadTokens: number
  cacheWriteTokens: number
  turns: number
  /** Absent as long as the price of no turn is known. */
  costUsd?: number
}

/** The turns of one day with one model on one account. */
export interface MetricBucket extends TokenUsage {
  /** As "2026-10-31", in UTC. */
  date: string
  /** The service behind the provider, as "groq", or "unknown". */
  provider: string
  model: string
  /** The provider record that was charged. */
  account?: string
  /** Whether its tokens are paid one by one. A subscription's cost is not known, which is not 0. */
  costApplies: boolean
}

export interface MetricsSummary {
  enabled: boolean
  /** By day, service and model. */
  buckets: MetricBucket[]
  totalTokensIn: number
  totalTokensOut: number
  totalCacheReadTokens: number
  totalCacheWriteTokens: number
  totalTurns: number
  totalCostUsd?: number
}

const reading = { permission: LOCAL, remote: 'providers:read' } as const

export const metricsChannels = {
  'metrics:read': channel(reading, z.undefined()).answers<MetricsSummary>(),
  /** The history as a CSV file in UTF-8. */
  'metrics:export': channel(reading, z.undefined()).answers<{ filename: string; contentBase64: string }>(),
} satisfies ChannelArea<'metrics'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof metricsChannels> {}
  interface Settings extends SettingValues<typeof metricsEnabled | typeof metricsRetentionDays> {}
}
