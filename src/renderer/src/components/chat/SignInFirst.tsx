import { useEffect, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { useStore } from '../../store/index.ts'
import { providerList } from '../providers/index.ts'
import { SignInSteps } from '../providers/SignInSteps.tsx'
import { accountOf } from '../providers/signIns.ts'

interface SignInFirstProps {
  /** To whose subscription the person has to sign in, if to any. */
  providerId: string | undefined
  /** The message that waits can be answered. */
  onSignedIn(): void
  /** What can be done otherwise, and once the person has signed in elsewhere. */
  children: ReactNode
}

/** Leads to the answer of a message that waits for a sign-in. */
export function SignInFirst({ providerId, children, ...props }: SignInFirstProps) {
  return providerId ? (
    <WaitingMessage {...props} providerId={providerId}>
      {children}
    </WaitingMessage>
  ) : (
    children
  )
}

function WaitingMessage({ providerId, onSignedIn, children }: SignInFirstProps & { providerId: string }) {
  const { t } = useTranslation()
  const account = accountOf(providerId)
  const { value, error } = useStore(account)
  useEffect(() => {
    // The account may have been read before the sign-in ended.
    void account.reload()
  }, [account])
  const isThere = useStore(providerList).value?.some(({ id }) => id === providerId)
  // People sign in on the computer whose browser is at hand.
  const canSignIn = isThere && !isRemoteClient
  // An account that cannot be read counts as signed out.
  if (!canSignIn || (value?.connected !== false && error === null)) return children
  return (
    <>
      <p className="text-secondary text-pretty text-muted">{t('signIn.messageWaits')}</p>
      <SignInSteps providerId={providerId} onSignedIn={onSignedIn} />
    </>
  )
}
