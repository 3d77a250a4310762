import { useEffect, useState } from 'react'
import { measureWork } from '../../../../shared/liveTurn.ts'
import { formatDuration, formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isAgentWaiting, isWaitingHumanInteraction, useSession, type RunRecord } from '../sessions/index.ts'
import { cn, LoomMark, useVisibleNow } from '../ui/index.ts'
import { describeProviderTool } from '../../contributions/toolPresenter.ts'

/** Says what the agent does, and how long it has taken. Between turns it keeps its room. */
export function TurnLine({ sessionId, run }: { sessionId: string; run: RunRecord }) {
  const elsewhere = useWorkElsewhere(sessionId, run)
  return (
    <div
      className={cn(
        'flex h-7 items-center gap-2 text-secondary text-muted tabular-nums',
        isWaitingHumanInteraction(run) && 'low:hidden',
      )}
    >
      {run.turn && <LiveTurnFooter run={run} turn={run.turn} />}
      {!run.turn && run.compacting && <CompactionFooter />}
      {elsewhere && <span className="truncate text-fg">{elsewhere}</span>}
    </div>
  )
}

/** The line of a session that sums up its conversation between two turns. */
function CompactionFooter() {
  const { t } = useTranslation()
  return (
    <>
      <LoomMark size="sm" animated className="text-accent" />
      <span className="truncate text-fg">{t('chat.compacting')}</span>
    </>
  )
}

function LiveTurnFooter({ run, turn }: { run: RunRecord; turn: NonNullable<RunRecord['turn']> }) {
  const { t } = useTranslation()
  const isWaiting = isWaitingHumanInteraction(run)
  const now = useVisibleNow(1000, !isWaiting)
  const action = useLiveAction(run) ?? t('chat.turnWorking')
  const tokens = turn.tokensIn + turn.tokensOut
  const isWriting = turn.blocks.at(-1)?.kind === 'text' && !run.activity
  return (
    <>
      {/* One thing moves at a time, and that is the reply while it is being written. */}
      <LoomMark size="sm" animated={!isWaiting && !isWriting} className="text-accent" />
      <span title={action} className="truncate text-fg">
        {action}
      </span>
      <span className="ml-auto shrink-0 text-subtle">
        {formatDuration(measureWork({ durationMs: (run.pausedAt ?? now) - turn.startedAt, waitedMs: turn.waitedMs }))}
        {tokens > 0 && ` · ${t('chat.turnTokens', { tokens: formatTokens(tokens) })}`}
      </span>
    </>
  )
}

/** Says that another process runs the turn, if one does: only that process can tell more, and take answers. */
export function useWorkElsewhere(sessionId: string, { busy, turn, compacting }: RunRecord): string | undefined {
  const { t } = useTranslation()
  const isWaiting = useSession(sessionId)?.pendingApproval
  const isElsewhere = busy && !turn && !compacting
  const [isSure, setSure] = useState(false)
  useEffect(() => {
    if (!isElsewhere) return undefined
    // For a moment, a turn that begins in this process looks like one of another process.
    const timer = setTimeout(() => setSure(true), 500)
    return () => {
      clearTimeout(timer)
      setSure(false)
    }
  }, [isElsewhere])
  if (!isElsewhere || !isSure) return undefined
  return t(isWaiting ? 'chat.waitsElsewhere' : 'chat.worksElsewhere')
}

/** What the agent does right now, in the person's language. */
export function useLiveAction(run: RunRecord): string | undefined {
  const { t } = useTranslation()
  if (isAgentWaiting(run)) return t('chat.waitingForYou')
  if (run.compacting) return t('chat.compacting')
  if (run.activity) {
    const { key, values } = describeProviderTool(run.activity.toolName, run.activity.detail)
    return t(key, { tool: '', target: '', ...values })
  }
  const current = run.turn?.blocks.at(-1)
  if (current?.kind === 'reasoning' && current.open) return t('chat.thinkingLive')
  if (current?.kind === 'text' && current.open) return t('chat.writingLive')
  return undefined
}
