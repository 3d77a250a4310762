/*
 * Shows how full a conversation's context is and offers a choice of limits for it. The count comes
 * from the live run if that has one, otherwise from an estimate over the conversation's events,
 * and both end in the same line with its bar. The limit is the session's own, or the size of the
 * last tier when none is set. The hook that works out the tiers also serves the dialog that
 * changes their sizes, so both see the same ones.
 */
import { resolveCompactionBudgets, resolveEffectiveWindow } from '@loomdesk/engine-shared/browser'
import { useContext } from 'react'
import { formatTokens } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue, useStore } from '../../store/index.ts'
import type { SessionChatStore } from '../chat/sessionChatStore.ts'
import { ConversationContext } from '../chat/useSessionChat.ts'
import { useModelOptions } from '../providers/index.ts'
import { useLiveRun } from '../sessions/index.ts'
import { Select } from '../ui/index.ts'
import { estimateContextUsage, UsageBar } from '../usage/index.ts'
import { type ComposerSettings, findModel } from '../sessions/turnSettings.ts'
import { findMatchingTier, getContextTiers } from './contextTiers.ts'

interface ContextUseProps {
  settings: ComposerSettings
  /** Lets the person change the sizes that are offered. */
  onCustomize(): void
}

/**
 * An action among the sizes, so it must differ from the tier ids. The select is bound to the
 * active tier, so choosing this does not change the limit.
 */
const CUSTOMIZE = '__customize__'

/** How much of its model's window the conversation fills, and how much of it the session may use. */
export function ContextUse({ settings, onCustomize }: ContextUseProps) {
  const { t } = useTranslation()
  const { tiers, active } = useContextTiers(settings)
  const { sessionId, contextWindow, setContextWindow } = settings
  // Stays undefined when there are no tiers either; the line then shows a bare count without a
  // bar.
  const window = contextWindow ?? tiers.at(-1)?.tokens
  return (
    <>
      {sessionId !== undefined && <ReportedUse sessionId={sessionId} window={window} />}
      {active && (
        <Select
          aria-label={t('context.limit')}
          className="w-full"
          options={[
            ...tiers.map(({ id, tokens }) => ({
              value: id,
              label: t(`context.tiers.${id}`, { tokens: formatTokens(tokens) }),
            })),
            { value: CUSTOMIZE, label: t('context.customize') },
          ]}
          value={active.id}
          onChange={({ target }) => {
            // 'max' is kept as undefined and not as a number, so that after a change of model the
            // last tier of the new model holds, not the size of the old one.
            if (target.value === CUSTOMIZE) onCustomize()
            else
              setContextWindow(target.value === 'max' ? undefined : tiers.find(({ id }) => id === target.value)?.tokens)
          }}
        />
      )}
    </>
  )
}

/** The sizes that the model of the next turn offers, and the one that holds. */
export function useContextTiers({ providerId, modelId = '', contextWindow }: ComposerSettings) {
  const { options } = useModelOptions()
  const [overrides] = useConfigValue('models.contextTiers', {})
  // Undefined when the model is not among the options, for example before any is chosen.
  const window = findModel(options, providerId, modelId)?.contextWindow
  const tiers = getContextTiers(window, overrides[modelId], modelId)
  // Without a matching tier the select is not shown.
  return { window, tiers, active: findMatchingTier(tiers, contextWindow) }
}

interface WindowProps {
  sessionId: string
  /** In tokens. Absent when nobody knows. */
  window: number | undefined
}

function ReportedUse({ sessionId, window }: WindowProps) {
  const tokens = useLiveRun(sessionId, ({ contextTokens }) => contextTokens)
  const conversation = useContext(ConversationContext)
  // Compared with null because 0 is a real count, which must not fall through to the estimate.
  if (tokens !== null) return <ContextLine tokens={tokens} window={window} />
  return conversation && <EstimatedUse conversation={conversation} window={window} />
}

/** Until the provider has said it again, such as after a start or a summary. */
function EstimatedUse({ conversation, window }: Pick<WindowProps, 'window'> & { conversation: SessionChatStore }) {
  const { t } = useTranslation()
  const { events, hydrated } = useStore(conversation)
  const tokens = estimateContextUsage(events)
  // Until the events are loaded, an unseen line keeps the height. This test comes first, or
  // "unknown" would flash up before there is anything to estimate from.
  if (!hydrated) return <p className="invisible">0</p>
  if (tokens === undefined) return <p className="text-muted">{t('context.unknown')}</p>
  return <ContextLine tokens={tokens} window={window} isEstimated />
}

interface ContextLineProps extends Pick<WindowProps, 'window'> {
  tokens: number
  isEstimated?: boolean
}

function ContextLine({ tokens, window, isEstimated = false }: ContextLineProps) {
  const { t } = useTranslation()
  // A window that is missing or 0 passes through here undivided, and the bar is left out. 50,000
  // of 200,000 tokens give 25.
  const percent = window && (tokens / window) * 100
  // The percentage is not capped: 210,000 of 200,000 tokens read as 105%.
  const size = window
    ? `${formatTokens(tokens)} / ${formatTokens(window)} (${Math.round(percent ?? 0)}%)`
    : formatTokens(tokens)
  return (
    <>
      <p className="tabular-nums">{isEstimated ? `≈ ${size}` : size}</p>
      {window && percent !== undefined && <UsageBar percent={percent} mark={findCompactionMark(window)} />}
      {isEstimated && <p className="text-secondary text-muted">{t('context.estimated')}</p>}
    </>
  )
}

/** The use at which the conversation is summed up, in percent of the window. */
function findCompactionMark(contextWindow: number): number {
  const effectiveWindow = resolveEffectiveWindow({ contextWindow })
  const { triggerTokens } = resolveCompactionBudgets({ contextWindow, effectiveWindow })
  // A trigger at 160,000 of 200,000 tokens puts the mark at 80. The cap keeps the mark on the bar
  // should the trigger lie beyond the window.
  return Math.min(100, (triggerTokens / contextWindow) * 100)
}
