/*
 * Draws the current step of a sign-in and the buttons that lead on from it. The state is not held
 * here but in the object that signInOf gives for the provider, so a sign-in outlives this
 * component and shows its present step when it is mounted again. The buttons start an attempt or
 * cancel it; each change of state then comes back through the store and picks what is drawn.
 */
import type { DeviceSignIn } from '@loomdesk/ipc/areas/provider'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { Button, InlineError, LoomMark, useCopying } from '../ui/index.ts'
import { openWebLink } from '../ui/openWebLink.ts'
import { answerButtons } from '../ui/useAnswer.ts'
import { signInOf } from './signIns.ts'

interface SignInStepsProps {
  providerId: string
  /** Happens also when the person looks at something else by then. */
  onSignedIn?(): void
}

/** Leads through the sign-in to a subscription: in the browser, or with a code on another device. */
export function SignInSteps({ providerId, onSignedIn }: SignInStepsProps) {
  const { t } = useTranslation()
  const signIn = signInOf(providerId)
  const state = useStore(signIn)
  // Decides between cancelling and beginning. While the browser is awaited, the button for a code
  // stays as well: pressing it starts a new attempt, and the one in the browser then answers
  // false.
  const isUnderWay = state.kind === 'browser' || state.kind === 'code'
  const begin = async (signedIn: Promise<boolean>) => {
    // An attempt that failed, was cancelled or was replaced answers false instead of rejecting, so
    // there is nothing to catch for it here. The reason for a failure is in the state.
    if (await signedIn) onSignedIn?.()
  }
  return (
    <div className="flex flex-col items-start gap-3">
      {state.kind === 'failed' && <InlineError>{state.message}</InlineError>}
      {state.kind === 'browser' && <Waiting text={t('signIn.inBrowser')} />}
      {state.kind === 'code' && (state.code ? <Code {...state.code} /> : <Waiting text={t('signIn.gettingCode')} />)}
      <div className="flex flex-wrap gap-2" {...answerButtons}>
        {isUnderWay ? (
          <Button variant="secondary" onClick={() => void tellFailure(signIn.cancel(), t('signIn.notCancelled'))}>
            {t('common.cancel')}
          </Button>
        ) : (
          <Button data-autofocus onClick={() => void begin(signIn.openBrowser())}>
            {t(state.kind === 'failed' ? 'signIn.again' : 'signIn.begin')}
          </Button>
        )}
        {state.kind !== 'code' && (
          <Button variant="ghost" onClick={() => void begin(signIn.showCode())}>
            {t('signIn.elsewhere')}
          </Button>
        )}
      </div>
    </div>
  )
}

/**
 * An output element is a live region, so screen readers announce the text when it changes.
 */
function Waiting({ text }: { text: string }) {
  return (
    <output className="flex items-center gap-2 text-muted">
      <LoomMark size="sm" animated className="text-accent" />
      {text}
    </output>
  )
}

function Code({ userCode, verificationUrl }: DeviceSignIn) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopying(() => userCode)
  // This stays until a poll finds the account connected, or the attempt fails or is cancelled. A
  // click on the code selects all of it, for copying by hand.
  return (
    <>
      <p className="text-pretty">{t('signIn.enterCode')}</p>
      <button
        type="button"
        className="focus-ring rounded-control text-left text-accent underline wrap-anywhere pointer-coarse:min-h-11"
        onClick={() => void openWebLink(verificationUrl)}
      >
        {verificationUrl}
      </button>
      <div className="flex flex-wrap items-center gap-2">
        <span className="rounded-control bg-sunken px-3 py-1.5 font-mono text-title tracking-wider select-all">
          {userCode}
        </span>
        <Button variant="secondary" onClick={copy}>
          {t(isCopied ? 'common.copied' : 'common.copy')}
        </Button>
      </div>
      <Waiting text={t('signIn.waitingForCode')} />
    </>
  )
}
