/*
 * Lists the configured providers as rows that open on click and can have their models refreshed,
 * with a button below for adding one. Opening, adding and refreshing are left to the callbacks.
 * The list joins three sources for a row: the provider itself, the number of its models among the
 * picker's options, and the refresh note filed under its id. On return from another page, `from`
 * decides which control is marked for the focus.
 */
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { Plus, RefreshCw } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { OllamaCardStatus } from '../ollama/OllamaCardStatus.tsx'
import { nameProvider, useModelOptions } from '../providers/index.ts'
import { accountOf, describeAccount } from '../providers/signIns.ts'
import { Button, Icon, IconButton, InlineError } from '../ui/index.ts'
import { OpenRow } from '../ui/OpenRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { isSubscription } from './providerFields.ts'
import type { RefreshNote, RefreshNotes } from './useRefreshNotes.ts'

interface ProviderListProps extends RefreshNotes {
  providers: readonly ProviderSummary[]
  /** What the person comes back from, which gets the focus: a provider, or null for a new one. */
  from?: string | null
  onAdd(): void
  onOpen(provider: ProviderSummary): void
}

/** The configured providers, each with what its last refresh has brought. */
export function ProviderList({ providers, notes, runDiscover, from, onAdd, onOpen }: ProviderListProps) {
  const { t } = useTranslation()
  // The row's count is taken from these options by provider id, so a provider without options
  // shows 0.
  const { options } = useModelOptions()
  // `from` has three cases. An id marks that provider's row, null marks the add button, and
  // undefined marks neither, as no id equals undefined and the button tests strictly for null.
  const view = useFocusOnShow()
  return (
    <div ref={view} className="contents">
      <SectionCard title={t('settings.providersTitle')}>
        {providers.map((provider) => (
          <ProviderRow
            key={provider.id}
            provider={provider}
            modelCount={options.filter(({ providerId }) => providerId === provider.id).length}
            note={notes[provider.id]}
            isFocusedFirst={provider.id === from}
            onOpen={() => onOpen(provider)}
            onRefresh={() => void runDiscover(provider.id)}
          />
        ))}
      </SectionCard>
      <Button data-autofocus={from === null ? '' : undefined} className="self-start" onClick={onAdd}>
        <Icon icon={Plus} />
        {t('settings.addProvider')}
      </Button>
    </div>
  )
}

interface ProviderRowProps {
  provider: ProviderSummary
  modelCount: number
  note?: RefreshNote
  isFocusedFirst: boolean
  onOpen(): void
  onRefresh(): void
}

function ProviderRow({ provider, modelCount, note, isFocusedFirst, onOpen, onRefresh }: ProviderRowProps) {
  const { t } = useTranslation()
  const { id, baseUrl } = provider
  const name = nameProvider(provider.name)
  // A note of success takes the place of the model count. An error does not: the count stays, and
  // the message gets a line of its own beneath the row, outside the truncated text.
  const models = note && !note.isError ? note.text : t('settings.providerModelsCount', { count: modelCount })
  return (
    <div>
      <OpenRow
        name={name}
        isFocusedFirst={isFocusedFirst}
        onOpen={onOpen}
        actions={
          <IconButton
            icon={RefreshCw}
            label={t('settings.refreshModelsOf', { name })}
            onClick={onRefresh}
            className="relative"
          />
        }
      >
        <span aria-live="polite" className="block truncate text-secondary text-muted">
          {baseUrl ? `${models} · ${baseUrl}` : models}
          {isSubscription({ provider }) && <Account providerId={id} />}
        </span>
        {provider.type === 'ollama' && <OllamaCardStatus providerId={id} />}
      </OpenRow>
      {note?.isError && <InlineError className="pt-3">{note.text}</InlineError>}
    </div>
  )
}

/**
 * Has its own component so that the store is read just for the subscriptions that render it. The
 * separator is part of the result, so without an account no stray dot is left after the address or
 * the count.
 */
function Account({ providerId }: { providerId: string }) {
  const { value: account } = useStore(accountOf(providerId))
  return account && ` · ${describeAccount(account)}`
}
