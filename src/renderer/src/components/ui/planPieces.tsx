/*
 * Shows who works on a task and what it cost. Both pieces treat a missing value as a case of its
 * own, with a text instead of a gap.
 */
import { Bot, Lock } from 'lucide-react'
import { formatUsd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'
import { Tooltip } from './Tooltip.tsx'

/** The agent that works on a task of a plan. */
export function AgentChip({ agent, pinned = false }: { agent?: string; pinned?: boolean }) {
  const { t } = useTranslation()
  // An empty name counts as none, like undefined.
  if (!agent) {
    return (
      <span title={t('planPieces.agentAuto')} className="inline-flex items-center gap-1 text-secondary text-muted">
        <Icon icon={Bot} size="xs" />
        {t('planPieces.agentAuto')}
      </span>
    )
  }
  // Pinned changes three things together: the tooltip, the colours and the icon.
  return (
    <Tooltip content={t(pinned ? 'planPieces.agentPinned' : 'planPieces.agentChosen')}>
      <span
        className={cn(
          'inline-flex h-5 max-w-full items-center gap-1 rounded-full border px-2 text-secondary',
          pinned ? 'border-accent/50 text-accent' : 'border-border text-muted',
        )}
      >
        <Icon icon={pinned ? Lock : Bot} size="xs" />
        <span className="truncate">{agent}</span>
      </span>
    </Tooltip>
  )
}

/** What a task or a run cost. */
export function Coste({ usd }: { usd?: number }) {
  const { t } = useTranslation()
  // Unknown is kept apart from zero, so a plain falsy check would be wrong here.
  if (usd === undefined) return <span className="text-muted">—</span>
  // Exactly 0 reads as local; any other number goes on to be formatted.
  if (usd === 0) {
    return (
      <Tooltip content={t('planPieces.costLocalHint')}>
        <span className="text-success">{t('planPieces.costLocal')}</span>
      </Tooltip>
    )
  }
  return <span className="tabular-nums">{formatUsd(usd)}</span>
}
