/*
 * Renders the form for the limits of automatic work, a switch for escalation and, at the end, a
 * button that depends on whether the session is busy. The form keeps no copy of the settings:
 * values come in from `auto` and the session, and each change goes out through `edits`, with its
 * promise handed to `tellFailure`. What is typed into a limit passes through LimitField first, so
 * the handlers get finite numbers of 0 or more.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useLiveRun, useSession } from '../sessions/index.ts'
import { Button, Field, Input, Switch, useWrittenText } from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { ContinueButton } from './ContinueButton.tsx'
import type { KnownPlan } from './useSessionPlan.ts'

interface PlanAutoSettingsProps extends Pick<KnownPlan, 'auto' | 'edits' | 'heldNotices' | 'plan'> {
  sessionId: string
}

/** When an agent that goes on by itself has to stop. */
export function PlanAutoSettings({ sessionId, plan, auto, edits, heldNotices }: PlanAutoSettingsProps) {
  const { t } = useTranslation()
  // Decides which button ends the form: a busy session can be asked to stop, any other can be told
  // to continue.
  const isAtWork = useLiveRun(sessionId, ({ busy }) => busy)
  const worker = useSession(sessionId)
  // Counts as on while the session is not known or has no value of its own. An explicit false
  // stays false, which `||` would turn into true.
  const escalates = worker?.planEscalation ?? true
  const change = (work: Promise<void>) => void tellFailure(work, t('planPanel.autoFailed'))
  return (
    <div className="flex flex-col gap-3">
      <LimitField
        label={t('planPanel.maxCycles')}
        value={auto.maxCycles}
        onChange={(value) => change(edits.setMaxCycles(Math.trunc(value)))}
      />
      <LimitField
        label={t('planPanel.maxMinutes')}
        value={auto.maxMinutes}
        onChange={(value) => change(edits.setAuto(auto.mode, { maxMinutes: Math.trunc(value) }))}
      />
      <LimitField
        label={t('planPanel.maxTokens')}
        value={auto.maxTokens}
        onChange={(value) => change(edits.setAuto(auto.mode, { maxTokens: Math.trunc(value) }))}
      />
      <LimitField
        label={t('planPanel.maxCostUsd')}
        value={auto.maxCostUsd}
        onChange={(value) => change(edits.setAuto(auto.mode, { maxCostUsd: value }))}
      />
      <Field label={t('planPanel.escalation')} className="flex-row items-center justify-between">
        <Switch checked={escalates} onCheckedChange={(isOn) => change(edits.setEscalation(isOn))} />
      </Field>
      {isAtWork ? (
        <Button variant="secondary" disabled={auto.stopping} onClick={() => change(edits.softStop())}>
          {t(auto.stopping ? 'planPanel.stopping' : 'planPanel.softStop')}
        </Button>
      ) : (
        <ContinueButton {...{ plan, auto, edits, heldNotices, worker }} />
      )}
    </div>
  )
}

interface LimitFieldProps {
  label: string
  /** 0 stands for no limit. */
  value: number
  onChange(value: number): void
}

function LimitField({ label, value, onChange }: LimitFieldProps) {
  const { t } = useTranslation()
  // A limit of 1 on the way to 100 would stop the agent.
  const text = useWrittenText(value === 0 ? '' : String(value), (written) => {
    // A comma counts as the decimal sign, so "2,5" becomes 2.5. An emptied field becomes 0, which
    // lifts the limit.
    const number = Number(written.replace(',', '.'))
    // Text such as "abc" gives NaN and is dropped without a message, as is "-3".
    if (Number.isFinite(number) && number >= 0) onChange(number)
  })
  return (
    <Field label={label} className="flex-row items-center justify-between">
      <Input
        inputMode="decimal"
        autoComplete="off"
        placeholder={t('planPanel.noLimit')}
        className="w-28 text-right tabular-nums"
        {...text}
      />
    </Field>
  )
}
