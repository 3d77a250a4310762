/*
 * Offers advice on the session that is open, and asks for it only when the button is pressed.
 * AdvisorSection finds the session and reads what its provider can do; Advisor is rendered once
 * both are known and the provider has an advisor. Advisor then sends the request and keeps the
 * answer in its own state.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'
import { useSelectedSession } from '../sessions/index.ts'
import { translateEngineText } from '../sessions/translateEngineText.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Markdown } from '../ui/Markdown.tsx'
import { Button, InlineError, useAttempt } from '../ui/index.ts'

interface AdvisedSession {
  id: string
  title: string
  providerId: string
  modelId: string
}

/** Says what has used the most in the open session. Absent where the session's provider offers no advice. */
export function AdvisorSection() {
  const { id, title, providerId, modelId } = useSelectedSession() ?? {}
  // Kept for as long as the provider stays the same. Built anew on each render, it would hand
  // useStore a different reading every time.
  const reading = useMemo(
    () => new SharedReading({ read: async () => providerId && invoke('provider:capabilities', { providerId }) }),
    [providerId],
  )
  const { value } = useStore(reading)
  if (!id || !title || !providerId || !modelId || !value || !value.advisor) return null
  // The key makes React start afresh for another session, so the advice or error of one never
  // stands under the title of the next.
  return <Advisor key={id} session={{ id, title, providerId, modelId }} />
}

export function Advisor({ session: { id: sessionId, title, providerId, modelId } }: { session: AdvisedSession }) {
  const { t } = useTranslation()
  const { isBusy, error, attempt } = useAttempt()
  const [advice, setAdvice] = useState<string>()
  // The advice is replaced only once a new answer has come, so an earlier one stays readable while
  // asking and after a failure.
  const ask = () =>
    attempt(async () => setAdvice((await invoke('session:advise', { sessionId, providerId, modelId })).text))
  return (
    <SectionCard title={t('usage.advisor')}>
      <p className="text-muted">{t('usage.advisorHint', { title })}</p>
      <div className="flex flex-col items-start gap-3">
        {advice && <Markdown>{advice}</Markdown>}
        {error && <InlineError>{translateEngineText(error)}</InlineError>}
        <Button variant="secondary" disabled={isBusy} onClick={() => void ask()}>
          {t(isBusy ? 'usage.advising' : advice ? 'usage.adviseAgain' : 'usage.advise')}
        </Button>
      </div>
    </SectionCard>
  )
}
