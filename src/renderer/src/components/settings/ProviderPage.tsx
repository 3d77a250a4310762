/*
 * Puts together the page for one provider: the connection form, the models and the removal. It
 * begins either with an existing provider or with a catalogue entry from which one is made, and
 * after the first save it turns into the page of that provider without being left. For this it
 * holds its own copy of the provider, which saving and testing update and which the parts below
 * read. Leaving goes through `useLeaving`, which is told whether the draft has edits.
 */
import type { ProviderCatalogEntry, ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { nameProvider } from '../providers/index.ts'
import { Button, ConfirmModal, Icon, InlineError, useAttempt, useLeaving } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SubPage } from '../ui/SubPage.tsx'
import { AccountFirst } from './AccountFirst.tsx'
import { isSubscription } from './providerFields.ts'
import { ProviderForm } from './ProviderForm.tsx'
import { ProviderModelList } from './ProviderModelList.tsx'
import { useProviderDraft } from './useProviderDraft.ts'
import { useProviders } from './useProviders.ts'

interface ProviderPageProps {
  provider?: ProviderSummary
  /** The service from which a new one shall be made. */
  entry?: ProviderCatalogEntry
  /** Gets the provider that was shown, unless it is gone. */
  onBack(id?: string): void
}

/** One provider, or one to be: its connection, and once it is saved also its models. */
export function ProviderPage({ provider: opened, entry: picked, onBack }: ProviderPageProps) {
  const { t } = useTranslation()
  const { openNewSession, openView } = useWorkbench()
  const { catalog, upsert, remove, test } = useProviders()
  // Starts with the provider the page was opened for, or undefined for a new one; later values of
  // the property are not taken over. `opened` itself goes on telling how the page began, and the
  // offer to start a session is made only where it was empty.
  const [stored, setProvider] = useState(opened)
  // The name is replaced by what `nameProvider` makes of it, and the form, the title and the
  // removal question all get that one.
  const provider = stored && { ...stored, name: nameProvider(stored.name) }
  const [isRemoving, setRemoving] = useState(false)
  const { error, attempt } = useAttempt()
  // A provider without a `catalogId` is looked up by its type: one of type "ollama" gets the entry
  // with the id "ollama", if the catalogue has it. An entry handed in by the caller takes
  // precedence over this search.
  const service = provider && (provider.catalogId ?? provider.type)
  const entry = picked ?? catalog.find((other) => other.id === service)
  // Given the same provider and entry as the form below, so that the page asks about the same
  // draft that is edited there.
  const { isEdited, end } = useProviderDraft({ provider, entry })
  // Runs when the page is really left. The draft is ended first, then the caller gets the id to
  // return to, or undefined if nothing was saved.
  const { leave, question } = useLeaving(isEdited, () => {
    end()
    onBack(provider?.id)
  })
  const removeNow = ({ id }: ProviderSummary) =>
    attempt(async () => {
      // The order protects the draft: if the removal throws, the two lines below do not run, and
      // both the page and what was entered remain. On success `onBack` gets no id, since there is
      // no provider left to return to.
      await remove(id)
      end()
      onBack()
    })
  return (
    <SubPage
      title={(provider ?? entry)?.name ?? ''}
      onBack={leave}
      action={
        provider && (
          <Button variant="ghost" onClick={() => setRemoving(true)}>
            <Icon icon={Trash2} />
            {t('settings.removeProvider')}
          </Button>
        )
      }
    >
      {error && <InlineError>{error}</InlineError>}
      <AccountFirst provider={provider}>
        <ProviderForm
          provider={provider}
          entry={entry}
          onSave={async (input) => {
            // The copy is set before the form goes on to its test, so the model list and the
            // remove button appear even if the connection then fails. The form needs the returned
            // provider for the test.
            const saved = await upsert(input)
            setProvider(saved)
            return saved
          }}
          onTest={async (id) => {
            const answer = await test(id)
            // Takes over the address at which the server answered. The updater form matters: this
            // callback may stem from a render before the save, whose `stored` would be outdated or
            // undefined.
            setProvider((saved) => saved && { ...saved, baseUrl: answer.baseUrl })
            return answer
          }}
          onStartSession={opened ? undefined : () => openNewSession()}
        />
        {provider?.type === 'ollama' && (
          <Button
            variant="secondary"
            className="self-start"
            onClick={() => openView('models', { providerId: provider.id })}
          >
            {t('ollama.manage')}
          </Button>
        )}
        {provider && (
          <SectionCard title={t('settings.models')}>
            <ProviderModelList providerId={provider.id} />
          </SectionCard>
        )}
      </AccountFirst>
      {question}
      {provider && (
        <ConfirmModal
          open={isRemoving}
          onOpenChange={setRemoving}
          destructive
          title={t('settings.removeProviderTitle', { name: provider.name })}
          description={t(
            isSubscription({ provider }) ? 'settings.removeSubscriptionHint' : 'settings.removeProviderHint',
          )}
          confirmLabel={t('settings.removeProvider')}
          cancelLabel={t('common.cancel')}
          onConfirm={() => void removeNow(provider)}
        />
      )}
    </SubPage>
  )
}
