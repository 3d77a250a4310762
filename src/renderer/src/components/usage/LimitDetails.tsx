/*
 * Lists what a provider reports of an account's limits: the balance first, if there is one, then a
 * row for each window. A row shows only what is known, so the percentage with its bar, the counts
 * and the time until the reset can each be absent. The name of a row is worked out from the
 * window's id and joined with the provider's label.
 */
import type { LimitEntry, LimitWindow } from '@loomdesk/ipc/areas/usage'
import { formatAmount, formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { formatCountdown } from './formatCountdown.ts'
import { UsageBar } from './UsageBar.tsx'

/** What an account has left, as its provider says. */
export function LimitDetails({ limits: { windows, balance } }: { limits: LimitEntry }) {
  const { t } = useTranslation()
  return (
    <ul className="flex flex-col gap-3 tabular-nums">
      {balance && (
        <li className="flex justify-between gap-2">
          <span>{t('usage.balance')}</span>
          <span>{formatAmount(balance.amount, balance.currency)}</span>
        </li>
      )}
      {windows.map((window) => (
        <LimitRow key={window.id} window={window} />
      ))}
    </ul>
  )
}

function LimitRow({ window }: { window: LimitWindow }) {
  const { t } = useTranslation()
  const nameWindow = useWindowName()
  const { limit, used, usedPercent, resetsAt } = window
  // Reckoned when the row renders. It is undefined once the reset has passed, and then the line
  // about it is left out.
  const time = resetsAt && formatCountdown(resetsAt)
  // Absent parts become false or undefined and are filtered out, so the dot stands only between
  // two real ones.
  const details = [
    used !== undefined && limit !== undefined && `${formatTokens(used)} / ${formatTokens(limit)}`,
    time && t('usage.resetsIn', { time }),
  ].filter(Boolean)
  return (
    <li className="flex flex-col gap-1">
      <div className="flex justify-between gap-2">
        <span className="min-w-0 truncate">{nameWindow(window)}</span>
        {usedPercent !== undefined && <span className="text-muted">{Math.round(usedPercent)}%</span>}
      </div>
      {usedPercent !== undefined && <UsageBar percent={usedPercent} />}
      {details.length > 0 && <p className="text-secondary text-muted">{details.join(' · ')}</p>}
    </li>
  )
}

/**
 * Ids that have a text of their own. As a const tuple they keep the key built from them below a
 * known one.
 */
const namedWindows = ['requests', 'tokens', 'input-tokens', 'output-tokens', 'retry-after'] as const

/** A limit that only its provider knows keeps the provider's name for it. */
function useWindowName() {
  const { t } = useTranslation()
  return ({ id, label }: LimitWindow) => {
    const known = namedWindows.find((name) => name === id)
    // Matches by prefix, so unified-7d-fable also counts as a week, and its label tells it from
    // the plain one.
    const duration = () => {
      if (id.startsWith('unified-5h')) return t('usage.windows.5h')
      if (id.startsWith('unified-7d')) return t('usage.windows.week')
      if (!id.startsWith('codex-window-')) return undefined
      // The last part of the id is read as seconds: 18000 gives 5 hours. No number, or less than
      // half an hour, gives NaN or 0 and is named unknown.
      const hours = Math.round(Number(id.split('-').at(-1)) / 3600)
      if (!hours) return t('usage.windows.unknown')
      // One day, 86400, stays 24 hours; 604800 is 168 hours and becomes 7 days.
      return hours < 48
        ? t('usage.windows.hours', { count: hours })
        : t('usage.windows.days', { count: Math.round(hours / 24) })
    }
    const name = duration() || (known && t(`usage.windows.${known}`))
    // The bare id is the last resort, used only where there is neither a label nor a known name.
    return [label, name || (label ? undefined : id)].filter(Boolean).join(' · ')
  }
}
