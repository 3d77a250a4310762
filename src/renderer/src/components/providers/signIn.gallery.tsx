/*
 * Shows the steps of a sign-in as gallery examples, with fixed answers in place of the real ones.
 * State is kept per provider id, so each example has its own id, and the answer to the browser
 * sign-in depends on it.
 */
import { useEffect } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { Refusal } from '../../ipc/index.ts'
import { SignInSteps } from './SignInSteps.tsx'
import { signInOf } from './signIns.ts'

function Begun({ providerId, withCode = false }: { providerId: string; withCode?: boolean }) {
  useEffect(() => {
    const signIn = signInOf(providerId)
    // The outcome can be dropped: SignInSteps reads it from the same shared state.
    void (withCode ? signIn.showCode() : signIn.openBrowser())
  }, [providerId, withCode])
  return <SignInSteps providerId={providerId} />
}

export default {
  title: 'Signing in to a subscription',
  answers: {
    'provider:oauthLogin': async ({ id }) => {
      // Never settles, which keeps this example waiting for the browser.
      if (id === 'waiting') return new Promise(() => {})
      throw new Refusal('signInProblem.ports-taken', 'Other programs use the ports to which the browser comes back.')
    },
    'provider:deviceAuthStart': {
      loginId: 'code',
      userCode: 'WXYZ-12345',
      verificationUrl: 'https://auth.openai.com/codex/device',
      intervalMs: 60_000,
      expiresAt: Date.UTC(2027, 0, 1, 9, 45),
    },
    'provider:deviceAuthPoll': { connected: false },
  },
  examples: {
    'Not begun': <SignInSteps providerId="new" />,
    'In the browser': <Begun providerId="waiting" />,
    'With a code': <Begun providerId="code" withCode />,
    Failed: <Begun providerId="failed" />,
  },
} satisfies Gallery
