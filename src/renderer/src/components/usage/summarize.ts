import type { MetricBucket, TokenUsage } from '@loomdesk/ipc/areas/metrics'
import { sumTokenUsage } from '../../../../shared/tokenUsage.ts'

interface Summary {
  tokens: number
  turns: number
  /** Absent where no price is known, which is not 0. */
  costUsd?: number
}

/** One row for each day, the first day first. */
export function summarizeByDay(buckets: readonly MetricBucket[]): (Summary & { date: string })[] {
  return [...Map.groupBy(buckets, ({ date }) => date)]
    .map(([date, group]) => ({ date, ...summarize(group) }))
    .toSorted((a, b) => a.date.localeCompare(b.date))
}

/** One row for each model of each service, by their names. */
export function summarizeByProviderModel(
  buckets: readonly MetricBucket[],
): (Summary & { provider: string; model: string })[] {
  return [...Map.groupBy(buckets, ({ provider, model }) => `${provider}::${model}`).values()]
    .map((group) => {
      const { provider, model } = group[0]!
      return { provider, model, ...summarize(group) }
    })
    .toSorted((a, b) => a.provider.localeCompare(b.provider) || a.model.localeCompare(b.model))
}

function summarize(usages: readonly TokenUsage[]): Summary {
  const { tokensIn, tokensOut, turns, costUsd } = sumTokenUsage(usages)
  return { tokens: tokensIn + tokensOut, turns, costUsd }
}
