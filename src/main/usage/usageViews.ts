import { getLatestPromptCacheDiagnostic, getPromptCacheMetrics } from '@loomdesk/engine-llms'
import { NewerFileError } from '@loomdesk/engine-shared/storage'
import type { EstimatedTotals, MonthTotals, ProviderUsage, UsageOverview, UsageReport } from '@loomdesk/ipc/areas/usage'
import { sumTokenUsage } from '../../shared/tokenUsage.ts'
import { costApplies, type ProviderRecord, type ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { billingOf } from './billingOf.ts'
import type { MetricsStore } from './metricsStore.ts'
import { monthOf, sumByModel, sumByProvider } from './monthTotals.ts'
import type { UsageLimits } from './usageLimits.ts'

interface Needs extends Pick<ServiceBase, 'log' | 'now'> {
  metrics: MetricsStore
  limits: UsageLimits
  providers: Pick<ProviderStore, 'getServiceId' | 'listProviders'>
}

/** What interfaces show of the month, and of the limits of one account. */
export class UsageViews {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Reads the month as a whole, and the limits of one account. Without an account there are none. */
  async readUsageOverview(accountId: string | undefined): Promise<UsageOverview> {
    const { month, metricsEnabled, buckets } = await this.#readMonth()
    const limits = accountId === undefined ? undefined : this.#findLimits(accountId)
    const percents = limits?.windows.flatMap(({ usedPercent }) => usedPercent ?? []) ?? []
    return {
      metricsEnabled,
      month,
      providers: sumByProvider(buckets),
      models: sumByModel(buckets),
      limits: limits ? [limits] : [],
      maxUsedPercent: percents.length > 0 ? Math.max(...percents) : undefined,
      activeProvider: accountId === undefined ? undefined : this.#findService(accountId),
    }
  }

  /** Reports the month with one entry for each provider that there is now. */
  async readProviderUsageReport(): Promise<UsageReport> {
    const { month, metricsEnabled, buckets } = await this.#readMonth()
    const describe = (record: ProviderRecord): ProviderUsage => {
      const { id, name, monthlyTokenLimitB } = record
      const own = buckets.filter(({ account }) => account === id)
      const engineId = this.#needs.providers.getServiceId(id)
      const totals = { provider: engineId, costApplies: costApplies(engineId), ...sumTokenUsage(own) }
      return {
        id,
        name,
        engineId,
        billing: billingOf(record),
        limits: this.#findLimits(id),
        totals: withEstimatedCosts(totals, record),
        models: sumByModel(own).map((row) => withEstimatedCosts(row, record)),
        monthlyTokenLimit: monthlyTokenLimitB ? monthlyTokenLimitB * 1_000_000_000 : undefined,
      }
    }
    return {
      metricsEnabled,
      month,
      providers: this.#needs.providers.listProviders().map(describe),
      promptCache: { metrics: getPromptCacheMetrics(), latest: getLatestPromptCacheDiagnostic() },
    }
  }

  async #readMonth() {
    const month = monthOf(this.#needs.now())
    const { metrics, log } = this.#needs
    try {
      return { month, metricsEnabled: metrics.isEnabled, buckets: await metrics.readMonth(month) }
    } catch (error) {
      if (!(error instanceof NewerFileError)) throw error
      // The history tells the person why. Their limits show all the same.
      log.warn({ err: error }, 'Nothing is recorded for now')
      return { month, metricsEnabled: false, buckets: [] }
    }
  }

  #findLimits(id: string) {
    return this.#needs.limits.limitsFor({ id, serviceId: this.#findService(id) }, this.#needs.now())
  }

  #findService(id: string): string | undefined {
    const serviceId = this.#needs.providers.getServiceId(id)
    return serviceId === 'unknown' ? undefined : serviceId
  }
}

/**
 * Adds what the tokens would cost by the prices that a person has entered for the whole account. 0 stands for one that
 * nobody has entered.
 */
function withEstimatedCosts(totals: MonthTotals, record: ProviderRecord): EstimatedTotals {
  const { inputPricePerMillion: input, outputPricePerMillion: output, costCurrency } = record
  if (!input || !output) return totals
  const estimatedCost = (totals.tokensIn * input + totals.tokensOut * output) / 1_000_000
  return { ...totals, inputPricePerMillion: input, outputPricePerMillion: output, costCurrency, estimatedCost }
}
