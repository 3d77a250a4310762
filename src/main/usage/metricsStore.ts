import { join } from 'node:path'
import {
  type MetricBucket,
  metricsEnabled,
  metricsRetentionDays,
  type MetricsSummary,
} from '@loomdesk/ipc/areas/metrics'
import { dataHandling } from '@loomdesk/ipc/areas/organizationPolicy'
import { sumTokenUsage } from '../../shared/tokenUsage.ts'
import type { TokenUse } from '@loomdesk/ipc/areas/session'
import { costApplies } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { formatCsv } from './formatCsv.ts'
import { compareTexts, MetricsFile, type StoredBucket, UNKNOWN_DIMENSION } from './metricsFile.ts'

const DAY_MS = 86_400_000

/** How many tokens went where, day by day, for people who want to know. It holds no word of what they were used for. */
export class MetricsStore {
  readonly #base: Pick<ServiceBase, 'config' | 'now'>
  readonly #file: MetricsFile

  constructor({ dataDir, log, ...base }: Pick<ServiceBase, 'config' | 'dataDir' | 'log' | 'now'>) {
    this.#base = base
    this.#file = new MetricsFile(join(dataDir, 'metrics.json'), log)
  }

  get isEnabled(): boolean {
    const { config } = this.#base
    return config.get(metricsEnabled) && config.get(dataHandling)?.mode !== 'zdr'
  }

  /** Adds what a turn has used, or, with 0 turns, what models have done beside the turns. */
  async recordTurn(use: TokenUse, turns: 0 | 1 = 1): Promise<void> {
    const { provider, model, account, tokensIn, tokensOut, costUsd } = use
    const { cacheReadTokens = 0, cacheWriteTokens = 0 } = use
    if (!this.isEnabled || [tokensIn, tokensOut, cacheReadTokens, cacheWriteTokens].every((count) => count <= 0)) return
    await this.#file.add({
      date: toDate(this.#base.now()),
      provider: provider || UNKNOWN_DIMENSION,
      account: account || undefined,
      model: model || UNKNOWN_DIMENSION,
      tokensIn,
      tokensOut,
      cacheReadTokens,
      cacheWriteTokens,
      turns,
      costUsd,
    })
  }

  async readMetrics(): Promise<MetricsSummary> {
    const buckets = prepare(await this.#file.readSince(this.#findOldestDate()))
    const total = sumTokenUsage(buckets)
    return {
      enabled: this.isEnabled,
      buckets,
      totalTokensIn: total.tokensIn,
      totalTokensOut: total.tokensOut,
      totalCacheReadTokens: total.cacheReadTokens,
      totalCacheWriteTokens: total.cacheWriteTokens,
      totalTurns: total.turns,
      totalCostUsd: total.costUsd,
    }
  }

  /** Reads a month, such as "2026-10". */
  async readMonth(month: string): Promise<MetricBucket[]> {
    const latest = await this.#file.readLatest(month, this.#findOldestDate())
    return prepare(latest.filter(({ date }) => date.startsWith(month)))
  }

  async exportMetricsCsv(): Promise<{ filename: string; contentBase64: string }> {
    const { buckets } = await this.readMetrics()
    return {
      filename: `loomdesk-metrics-${toDate(this.#base.now())}.csv`,
      contentBase64: Buffer.from(formatCsv(buckets)).toString('base64'),
    }
  }

  /** Finds the first day that the history keeps. Nothing while it keeps everything. */
  #findOldestDate(): string | undefined {
    const retentionDays = this.#base.config.get(metricsRetentionDays)
    return retentionDays === undefined ? undefined : toDate(this.#base.now() - Math.floor(retentionDays) * DAY_MS)
  }
}

/** The day in UTC. */
function toDate(time: number): string {
  return new Date(time).toISOString().slice(0, 10)
}

function prepare(stored: readonly StoredBucket[]): MetricBucket[] {
  return stored.map(withCostGate).toSorted(compareBuckets)
}

/** Removes the cost of what a plan has paid for, whatever was recorded. */
function withCostGate(bucket: StoredBucket): MetricBucket {
  const applies = costApplies(bucket.provider)
  return { ...bucket, costApplies: applies, costUsd: applies ? bucket.costUsd : undefined }
}

function compareBuckets(a: MetricBucket, b: MetricBucket): number {
  return (
    compareTexts(a.date, b.date) ||
    compareTexts(a.provider, b.provider) ||
    compareTexts(a.model, b.model) ||
    compareTexts(a.account, b.account)
  )
}
