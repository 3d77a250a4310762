import type { ProviderCatalogEntry, ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'
import { signInOf } from '../providers/signIns.ts'
import { InlineError, Skeleton, useAttempt } from '../ui/index.ts'
import { SubPage } from '../ui/SubPage.tsx'
import { isSubscription } from './providerFields.ts'
import { ProviderList } from './ProviderList.tsx'
import { ProviderPage } from './ProviderPage.tsx'
import { ProviderPicker } from './ProviderPicker.tsx'
import { useLastEditedModel } from './useModelDraft.ts'
import { useUnsavedProvider } from './useProviderDraft.ts'
import { useProviders, useProvidersError } from './useProviders.ts'
import { useRefreshNotes } from './useRefreshNotes.ts'

type View =
  /** `from` is the provider that the person comes back from. Null stands for a new one. */
  | { kind: 'list'; from?: string | null }
  | { kind: 'picker' }
  | { kind: 'provider'; provider?: ProviderSummary; entry?: ProviderCatalogEntry }

interface ProvidersSectionProps {
  /** What is shown first: a provider, or a service from which a new one shall be made. */
  item?: string
}

/** Where people connect the services and servers whose models do the work. */
export function ProvidersSection({ item }: ProvidersSectionProps) {
  const unsaved = useUnsavedProvider()
  // Unsaved input is shown again when the person returns.
  const [chosen, setView] = useState<View | undefined>(
    unsaved && item === undefined ? { kind: 'provider', ...unsaved } : undefined,
  )
  const { t } = useTranslation()
  const { providers, loaded, catalog, refresh, upsert } = useProviders()
  const error = useProvidersError()
  const { attempt } = useAttempt()
  const refreshNotes = useRefreshNotes()
  const { value: editedModel } = useLastEditedModel()
  // Read once, so that the page stays when the edited model is saved.
  const [leftId] = useState(editedModel?.providerId)
  const opened = providers.find(({ id }) => id === (item ?? leftId))
  const service = catalog.find(({ id }) => id === item)
  const first: View = opened || service ? { kind: 'provider', provider: opened, entry: service } : { kind: 'list' }
  const view = chosen ?? first
  const openNew = (entry: ProviderCatalogEntry) => {
    if (isSubscription({ entry })) void attempt(() => tellFailure(beginSubscription(entry), t('settings.notAdded')))
    else setView({ kind: 'provider', entry })
  }
  const beginSubscription = async ({ id: catalogId }: ProviderCatalogEntry) => {
    // A provider without a sign-in is reused instead of adding another.
    const unused = providers.find((provider) => provider.catalogId === catalogId && !provider.hasApiKey)
    if (unused) signIn(unused)
    else await upsert({ catalogId }, signIn)
  }
  /** Opens the browser at once, since there is nothing to fill in. */
  const signIn = (provider: ProviderSummary) => {
    void signInOf(provider.id).openBrowser()
    setView({ kind: 'provider', provider })
  }

  if (!loaded) return <Skeleton className="h-60" />
  if (error && providers.length === 0) return <InlineError onRetry={refresh}>{error}</InlineError>
  switch (view.kind) {
    case 'list':
      return providers.length > 0 ? (
        <ProviderList
          {...refreshNotes}
          providers={providers}
          from={view.from}
          onAdd={() => setView({ kind: 'picker' })}
          onOpen={(provider) => setView({ kind: 'provider', provider })}
        />
      ) : (
        <SubPage title={t('settings.connectFirst')} hint={t('settings.connectHint')}>
          <ProviderPicker catalog={catalog} onPick={openNew} />
        </SubPage>
      )
    case 'picker':
      return (
        <SubPage
          title={t('settings.addProvider')}
          hint={t('settings.connectHint')}
          onBack={() => setView({ kind: 'list', from: null })}
        >
          <ProviderPicker catalog={catalog} onPick={openNew} />
        </SubPage>
      )
    case 'provider':
      return <ProviderPage {...view} onBack={(from) => setView({ kind: 'list', from: from ?? null })} />
  }
}
