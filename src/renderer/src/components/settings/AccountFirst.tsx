import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { CircleCheck } from 'lucide-react'
import { Fragment, useState, type ReactNode } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { useModelOptions } from '../providers/index.ts'
import { SignInSteps } from '../providers/SignInSteps.tsx'
import { accountOf, describeAccount } from '../providers/signIns.ts'
import { Button, Icon, InlineError } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { isSubscription } from './providerFields.ts'
import { useProviders } from './useProviders.ts'
import { useRefreshNotes } from './useRefreshNotes.ts'

interface AccountFirstProps {
  provider: ProviderSummary | undefined
  /** What can be set about a provider. */
  children: ReactNode
}

/** Leads to a subscription's account, without which there is nothing to set. */
export function AccountFirst({ provider, children }: AccountFirstProps) {
  // People sign in on the computer whose browser is at hand.
  const hasAccount = provider && isSubscription({ provider }) && !isRemoteClient
  return hasAccount ? <Account provider={provider}>{children}</Account> : children
}

function Account({ provider, children }: AccountFirstProps & { provider: ProviderSummary }) {
  const { t } = useTranslation()
  const { openNewSession } = useWorkbench()
  const { upsert } = useProviders()
  const { options } = useModelOptions()
  const { id, type, name } = provider
  const { value: account, error } = useStore(accountOf(id))
  // After a first sign-in, the next step is a conversation.
  const [isNew] = useState(!provider.hasApiKey)
  const hasModels = options.some(({ providerId }) => providerId === id)
  // The models are loaded right after the sign-in.
  const { notes, runDiscover } = useRefreshNotes()
  const missesModels = account?.connected && !hasModels && notes[id]?.isError
  const signOut = async () => {
    await upsert({ id, type, name, apiKey: '' })
    await accountOf(id).reload()
  }
  return (
    <>
      <SectionCard title={t('signIn.title')}>
        {error !== null && !account && <InlineError>{error}</InlineError>}
        {!account?.connected && (account || error !== null) && (
          <Step key="sign-in">
            <SignInSteps providerId={id} />
          </Step>
        )}
        {account?.connected && (
          <Step key="signed-in">
            <output
              tabIndex={-1}
              data-autofocus
              className="mr-auto flex min-w-0 items-center gap-1.5 outline-none wrap-anywhere"
            >
              <Icon icon={CircleCheck} className="text-success" />
              {describeAccount(account)}
            </output>
            {isNew && hasModels && <Button onClick={() => openNewSession()}>{t('settings.startSession')}</Button>}
            <Button variant="secondary" onClick={() => void tellFailure(signOut(), t('signIn.notSignedOut'))}>
              {t('signIn.signOut')}
            </Button>
          </Step>
        )}
        {missesModels && <InlineError onRetry={() => void runDiscover(id)}>{notes[id]?.text}</InlineError>}
      </SectionCard>
      {(account?.connected || hasModels) && (
        // The key drops the result of a test when the person signs out.
        <Fragment key={String(account?.connected !== false)}>{children}</Fragment>
      )}
    </>
  )
}

/** The button that was pressed is gone with the step before, so the focus goes on here. */
function Step({ children }: { children: ReactNode }) {
  const view = useFocusOnShow()
  return (
    <div ref={view} className="flex flex-wrap items-center gap-2">
      {children}
    </div>
  )
}
