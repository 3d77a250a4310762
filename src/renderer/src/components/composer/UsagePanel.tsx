/*
 * Fills the orb's popover with the account's limits, the use of the context, what the session took
 * and a field for a spend limit. Parts that need a session are left out while there is no session
 * id, but the context and the spend limit remain. Limits and the state of the details come from
 * the owner, the session's turns are read here, and a new spend limit goes out through the
 * settings.
 */
import type { LimitEntry } from '@loomdesk/ipc/areas/usage'
import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { formatTokens, formatUsd, readNumber, writeNumber } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Field, Input } from '../ui/index.ts'
import { LimitDetails, readSessionTurns } from '../usage/index.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { ContextDetails } from './ContextDetails.tsx'
import { ContextUse } from './ContextUse.tsx'

interface UsagePanelProps {
  /**
   * Undefined while nothing is known of the account, which the panel says in words.
   */
  limits: LimitEntry | undefined
  settings: ComposerSettings
  /**
   * The owner keeps whether the details are open, so that this outlasts the panel. The session id
   * is added here from the settings.
   */
  details: Omit<ComponentProps<typeof ContextDetails>, 'sessionId'>
  onCustomizeTiers(): void
}

/** What the account of the next turn has left, and what the session has taken. */
export function UsagePanel({ limits, settings, details, onCustomizeTiers }: UsagePanelProps) {
  const { t } = useTranslation()
  return (
    <>
      {settings.sessionId !== undefined && (
        <Block title={t(limits?.planQuota ? 'usage.plan' : 'usage.limits')}>
          {limits ? <LimitDetails limits={limits} /> : <p className="text-muted">{t('usage.notAvailable')}</p>}
        </Block>
      )}
      <Block title={t('context.title')}>
        <ContextUse settings={settings} onCustomize={onCustomizeTiers} />
        {settings.sessionId !== undefined && <ContextDetails sessionId={settings.sessionId} {...details} />}
      </Block>
      {settings.sessionId !== undefined && (
        <Block title={t('usage.session')}>
          <SessionUse sessionId={settings.sessionId} settings={settings} isInPlan={limits?.planQuota === true} />
        </Block>
      )}
      <SpendLimit settings={settings} />
    </>
  )
}

function Block({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-1.5">
      <h3 className="font-medium">{title}</h3>
      {children}
    </section>
  )
}

interface SessionUseProps extends Pick<UsagePanelProps, 'settings'> {
  /**
   * Passed apart from the settings, where it may be undefined. The panel has checked it already.
   */
  sessionId: string
  /** The person pays by the month. */
  isInPlan: boolean
}

function SessionUse({ sessionId, settings, isInPlan }: SessionUseProps) {
  const { t } = useTranslation()
  // Kept for as long as the session id stays, so that a render does not begin a new reading.
  const reading = useMemo(() => readSessionTurns(sessionId), [sessionId])
  const { value: turns = [] } = useStore(reading)
  const tokens = turns.reduce((sum, { tokensIn, tokensOut }) => sum + tokensIn + tokensOut, 0)
  const { spentUsd = 0, spendLimitUsd } = settings
  const spent = formatUsd(spentUsd)
  // No limit holds for what has no price.
  const isPriceKnown = turns.length === 0 || turns.some(({ costUsd }) => costUsd !== undefined)
  const cost = spendLimitUsd === undefined ? spent : t('usage.spentOf', { spent, limit: formatUsd(spendLimitUsd) })
  return (
    <p className="flex justify-between gap-2 tabular-nums">
      <span>{t('usage.sessionTokens', { tokens: formatTokens(tokens) })}</span>
      <span>{isPriceKnown ? cost : t(isInPlan ? 'usage.inPlan' : 'usage.priceUnknown')}</span>
    </p>
  )
}

function SpendLimit({ settings: { spendLimitUsd, setSpendLimit } }: Pick<UsagePanelProps, 'settings'>) {
  const { t } = useTranslation()
  // Taken from the settings once, on mounting. A limit that changes while the panel is open does
  // not overwrite what is being typed.
  const [text, setText] = useState(spendLimitUsd === undefined ? '' : writeNumber(spendLimitUsd))
  const usd = text.trim() === '' ? undefined : readNumber(text, { isExact: true })
  // An empty field is valid and removes the limit. '1,5' gives 1.5 and passes, '0' fails for not
  // being above zero, and text that yields no finite number fails too.
  const isValid = usd === undefined || (Number.isFinite(usd) && usd > 0)
  const save = () => {
    // Enter and closing both end up here. Once the settings hold the new limit, the second call
    // finds it equal and sends nothing.
    if (isValid && usd !== spendLimitUsd) setSpendLimit(usd)
  }
  // Closing the panel saves the value in the field.
  const saveAtEnd = useEffectEvent(save)
  // The empty list makes the cleanup run on unmounting and not after each key. The effect event
  // still sees the latest text, where a plain closure would save that of the first render.
  useEffect(() => () => saveAtEnd(), [])
  return (
    <form
      className="max-sm:pb-2"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault()
        save()
      }}
    >
      <Field
        label={t('usage.spendLimit')}
        hint={t('usage.spendLimitHint')}
        error={!isValid && t('usage.spendLimitInvalid')}
      >
        <Input
          inputMode="decimal"
          placeholder={t('usage.noSpendLimit')}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
      </Field>
    </form>
  )
}
