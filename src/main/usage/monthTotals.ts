import type { MetricBucket } from '@loomdesk/ipc/areas/metrics'
import type { MonthTotals } from '@loomdesk/ipc/areas/usage'
import { sumTokenUsage } from '../../shared/tokenUsage.ts'

/** Names the month of a time, such as "2026-10", in UTC like the days of the history. */
export function monthOf(time: number): string {
  return new Date(time).toISOString().slice(0, 7)
}

/** One row for each service, most tokens first. */
export function sumByProvider(buckets: readonly MetricBucket[]): MonthTotals[] {
  const groups = Map.groupBy(buckets, ({ provider }) => provider)
  return [...groups.values()].map(sumBuckets).toSorted(byTokensDesc)
}

/** One row for each model of each service, most tokens first. */
export function sumByModel(buckets: readonly MetricBucket[]): MonthTotals[] {
  const groups = Map.groupBy(buckets, ({ provider, model }) => JSON.stringify([provider, model]))
  return [...groups.values()].map((group) => ({ ...sumBuckets(group), model: group[0]?.model })).toSorted(byTokensDesc)
}

function sumBuckets(buckets: readonly MetricBucket[]): MonthTotals {
  const { provider, costApplies } = buckets[0] as MetricBucket
  return { provider, costApplies, ...sumTokenUsage(buckets) }
}

function byTokensDesc(a: MonthTotals, b: MonthTotals): number {
  return b.tokensIn + b.tokensOut - (a.tokensIn + a.tokensOut)
}
