/*
 * Draws the two rows that tell how summing up a conversation went: one with the token counts
 * before and after, one with the reason for a failure. The second can offer to remove old
 * messages, which happens only after a confirmation.
 */
import { useState } from 'react'
import { formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, ConfirmModal, Tooltip } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import type { CompactionEvent, CompactionFailedEvent } from './chatEvent.ts'

export function CompactionRow({ tokensBefore, tokensAfter }: CompactionEvent) {
  const { t } = useTranslation()
  return (
    <Tooltip content={t('chat.compactedHint')}>
      <p className="w-fit text-secondary text-muted tabular-nums">
        {t('chat.compacted', { before: formatRoughly(tokensBefore), after: formatRoughly(tokensAfter) })}
      </p>
    </Tooltip>
  )
}

interface CompactionFailedRowProps {
  event: CompactionFailedEvent
  /** Removes the oldest messages for good. */
  onPrune(): Promise<unknown>
}

/**
 * The button only opens the question; `onPrune` runs on confirming, and its promise goes to
 * `tellFailure` with the text for a failure. The dialog depends on `isAsking` alone, so it stays
 * open if `canPrune` turns false meanwhile.
 */
export function CompactionFailedRow({ event: { reason, canPrune }, onPrune }: CompactionFailedRowProps) {
  const { t } = useTranslation()
  const [isAsking, setAsking] = useState(false)
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
      <p className="min-w-0 text-secondary wrap-anywhere text-muted">
        {t('chat.compactionFailed', { reason: translateEngineText(reason) })}
      </p>
      {canPrune && (
        <Button size="sm" variant="secondary" onClick={() => setAsking(true)}>
          {t('chat.prune')}
        </Button>
      )}
      <ConfirmModal
        open={isAsking}
        destructive
        onOpenChange={setAsking}
        title={t('chat.pruneTitle')}
        description={t('chat.pruneDescription')}
        confirmLabel={t('chat.pruneConfirm')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void tellFailure(onPrune(), t('chat.pruneFailed'))}
      />
    </div>
  )
}

/** "148k": what stands behind the point tells nobody anything here. */
function formatRoughly(tokens: number): string {
  // Rounds to three digits: 148,212 becomes "1.48e+5", which `Number` turns into 148,000. The
  // pattern then drops a lone zero behind the point, so "21.0k" would read "21k", while "1.05k"
  // stays.
  return formatTokens(Number(tokens.toPrecision(3))).replace(/[.,]0(?=\D)/, '')
}
