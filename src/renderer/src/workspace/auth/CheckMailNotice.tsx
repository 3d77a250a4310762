/*
 * Shows what to do after a mail has been sent, with ways back to correct the address or to sign
 * in. After a sign-up it also offers to send the mail again. Pressing that button starts a
 * countdown before the request goes out, and an answer, a refusal or an exception each end up in
 * one result, which is shown under the button.
 */
import type { AuthFailure } from '@loomdesk/ipc/areas/auth'
import { useEffect, useState } from 'react'
import { Button, InlineError } from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useAuth } from '../../components/account/index.ts'

const RESEND_COOLDOWN_SECONDS = 30

interface CheckMailNoticeProps {
  kind: 'signUp' | 'reset'
  email: string
  onCorrect(): void
  onSignIn(): void
}

/** Takes the place of the form while the person has to open a link in a mail. */
export function CheckMailNotice({ kind, email, onCorrect, onSignIn }: CheckMailNoticeProps) {
  const { t } = useTranslation()
  return (
    <>
      <h1 className="mb-1 text-title font-semibold">{t('auth.mail.title')}</h1>
      <p className="wrap-anywhere text-muted">{t(`auth.mail.${kind}`, { email })}</p>
      <p className="mt-2 text-muted">{t('auth.mail.spam')}</p>
      {kind === 'signUp' && <Resend email={email} />}
      <div className="mt-4 -ml-3 flex flex-wrap gap-1">
        <Button variant="ghost" onClick={onCorrect}>
          {t('auth.mail.correct')}
        </Button>
        <Button variant="ghost" onClick={onSignIn}>
          {t('auth.toSignIn')}
        </Button>
      </div>
    </>
  )
}

function Resend({ email }: { email: string }) {
  const { t } = useTranslation()
  const { resendVerification } = useAuth()
  const [secondsLeft, setSecondsLeft] = useState(0)
  const [result, setResult] = useState<AuthFailure | 'sent'>()

  // Sets one timeout at a time: the changed count runs the effect again, so 30 becomes 29 and so
  // on down to 0, where no timer is set. The cleanup cancels a pending tick when the count changes
  // or the component goes away.
  useEffect(() => {
    if (secondsLeft === 0) return undefined
    const timer = setTimeout(() => setSecondsLeft(secondsLeft - 1), 1000)
    return () => clearTimeout(timer)
  }, [secondsLeft])

  const resend = async () => {
    // Set before the request is awaited, so the button is disabled while it runs. A failed request
    // keeps the wait as well.
    setSecondsLeft(RESEND_COOLDOWN_SECONDS)
    setResult(undefined)
    try {
      const answer = await resendVerification(email)
      setResult(answer.ok ? 'sent' : answer.error)
    } catch {
      setResult('server_error')
    }
  }

  return (
    <div className="mt-4 flex flex-col items-start gap-2">
      <Button variant="secondary" disabled={secondsLeft > 0} onClick={resend}>
        {secondsLeft > 0 ? t('auth.mail.resendIn', { seconds: secondsLeft }) : t('auth.mail.resend')}
      </Button>
      {result === 'sent' && <output className="text-muted">{t('auth.mail.resent')}</output>}
      {result && result !== 'sent' && <InlineError>{t(`auth.errors.${result}`)}</InlineError>}
    </div>
  )
}
