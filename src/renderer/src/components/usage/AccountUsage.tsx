/*
 * Shows one account of the usage report: its name and plan, its limits, and what was recorded of
 * its tokens and cost. Limits and recorded figures are independent: the limits show even with
 * recording off, while the token cap, the note for an unused account and the totals need it on.
 * Input and output tokens are summed once, and that sum decides between the unused note and the
 * summary. The summary and the lines for single models both take their cost from useCost, so they
 * choose between charged and estimated in the same way.
 */
import type { EstimatedTotals, ProviderUsage } from '@loomdesk/ipc/areas/usage'
import { formatAmount, formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { nameProvider } from '../providers/index.ts'
import { LimitDetails } from './LimitDetails.tsx'
import { UsageBar } from './UsageBar.tsx'

interface AccountUsageProps {
  provider: ProviderUsage
  /**
   * Comes from the report's metricsEnabled. Without it a sum of 0 would say nothing, so neither
   * the cap nor the unused note is shown.
   */
  isRecorded: boolean
}

/** What one account took this month, and what it has left. */
export function AccountUsage({ provider, isRecorded }: AccountUsageProps) {
  const { t } = useTranslation()
  const { name, billing, limits, totals, models, monthlyTokenLimit } = provider
  // Input and output only. The cache counts that the totals also carry are not added here.
  const tokens = totals.tokensIn + totals.tokensOut
  return (
    <section className="flex flex-col gap-3">
      <div className="flex items-baseline justify-between gap-2">
        <h3 className="min-w-0 truncate font-medium">{nameProvider(name)}</h3>
        {limits?.planName && <span className="text-muted">{limits.planName}</span>}
      </div>
      {billing === 'local' && <p className="text-muted">{t('usage.local')}</p>}
      {billing !== 'local' && limits && <LimitDetails limits={limits} />}
      {isRecorded && monthlyTokenLimit && <TokenCap used={tokens} cap={monthlyTokenLimit} />}
      {isRecorded && tokens === 0 && <p className="text-muted">{t('usage.unused')}</p>}
      {isRecorded && tokens > 0 && (
        <>
          <UsageSummary totals={totals} />
          {models.length > 1 && <ModelLines models={models} />}
        </>
      )}
    </section>
  )
}

function TokenCap({ used, cap }: { used: number; cap: number }) {
  const { t } = useTranslation()
  // May go beyond 100: 15 million of 10 million gives 150, which the label shows as it is, while
  // UsageBar stops its width at 100.
  const percent = (used / cap) * 100
  return (
    <div className="flex flex-col gap-1 tabular-nums">
      <div className="flex justify-between gap-2">
        <span>{t('usage.tokenCap')}</span>
        <span className="text-muted">{`${formatTokens(used)} / ${formatTokens(cap)} (${Math.round(percent)}%)`}</span>
      </div>
      <UsageBar percent={percent} />
    </div>
  )
}

function UsageSummary({ totals }: { totals: EstimatedTotals }) {
  const { t } = useTranslation()
  // The label of the third figure tests costUsd just as useCost does, so an amount that was
  // charged is never called an estimate. The labels also serve as keys below, so they have to
  // differ from each other.
  const figures = [
    [t('usage.inputTotal'), formatTokens(totals.tokensIn)],
    [t('usage.outputTotal'), formatTokens(totals.tokensOut)],
    [t(totals.costUsd === undefined ? 'usage.estimatedCost' : 'usage.realCost'), useCost(totals)],
  ] as const
  return (
    <dl className="grid grid-cols-3 gap-2">
      {figures.map(([label, value]) => (
        <div key={label}>
          <dt className="text-secondary text-muted">{label}</dt>
          <dd className="font-mono text-code tabular-nums">{value}</dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * Rendered only for two models or more, since a single one would repeat the summary. Each model
 * may occur once in the list, as its name is the key.
 */
function ModelLines({ models }: { models: readonly EstimatedTotals[] }) {
  return (
    <ul className="flex flex-col gap-1 text-secondary text-muted tabular-nums">
      {models.map((totals) => (
        <ModelLine key={totals.model} totals={totals} />
      ))}
    </ul>
  )
}

/**
 * A component of its own because useCost calls a hook, which must not run inside the loop of
 * ModelLines.
 */
function ModelLine({ totals }: { totals: EstimatedTotals }) {
  const cost = useCost(totals)
  return (
    <li className="grid grid-cols-3 gap-2">
      <span className="truncate">{totals.model}</span>
      <span>{formatTokens(totals.tokensIn + totals.tokensOut)}</span>
      <span>{cost}</span>
    </li>
  )
}

/** What was really charged, else what the tokens would cost by the account's own prices. */
function useCost({ costUsd, estimatedCost, costCurrency }: EstimatedTotals): string {
  // Called before the early return, so that the hooks run in the same order on each render. The
  // tests below are against undefined, so a cost of 0 is shown as an amount.
  const { t } = useTranslation()
  if (costUsd !== undefined) return formatAmount(costUsd, 'USD')
  return estimatedCost === undefined ? t('usage.costUnknown') : formatAmount(estimatedCost, costCurrency)
}
