/*
 * Lists the providers and lets the person pick the one for dictation. Each row asks on its own
 * whether its provider can do the work, so a slow answer holds up no other row. Only a row with a
 * positive answer can be chosen; the choice is stored in the config, and then the dialog closes.
 */
import type { ChannelAnswer } from '@loomdesk/ipc'
import type { DictationFailureCode } from '@loomdesk/ipc/areas/dictation'
import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import { type DialogProps, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { setConfigValue, useConfigValue, useStore } from '../../store/index.ts'
import { providerList } from '../providers/index.ts'
import { Button, Icon, InlineError, ListRow, Modal, Skeleton } from '../ui/index.ts'

/** Chooses the provider that writes down speech. Each says by which of its models. */
export function DictationSettingsDialog({ onClose }: DialogProps) {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  const [chosen] = useConfigValue('dictation.providerId')
  const { value: providers, error } = useStore(providerList)
  // Closes only after the value has been set. If that fails, the dialog stays open.
  const choose = async (providerId: string) => {
    await setConfigValue('dictation.providerId', providerId)
    onClose()
  }
  // The dialog closes first, so that it does not lie over the settings view.
  const manage = () => {
    onClose()
    openView('settings', { section: 'providers' })
  }
  // Error and list do not exclude each other: if both are there, both are shown. The skeleton
  // appears only while there is neither, and the hint about missing providers needs a list that is
  // loaded and empty.
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('dictation.settings')}
      description={t('dictation.settingsHint')}
      footer={
        <Button variant="secondary" onClick={manage}>
          {t('dictation.manageProviders')}
        </Button>
      }
    >
      {error && <InlineError onRetry={providerList.reload}>{error}</InlineError>}
      {!providers && !error && <Skeleton className="h-14" />}
      {providers?.length === 0 && <p className="text-muted">{t('dictation.noProviders')}</p>}
      {providers?.map((provider) => (
        <ProviderRow
          key={provider.id}
          provider={provider}
          isChosen={provider.id === chosen}
          onChoose={() => void choose(provider.id)}
        />
      ))}
    </Modal>
  )
}

interface ProviderRowProps {
  provider: ProviderSummary
  isChosen: boolean
  onChoose(): void
}

function ProviderRow({ provider: { id, name }, isChosen, onChoose }: ProviderRowProps) {
  const { t } = useTranslation()
  // Undefined until the provider has answered, which the row shows as still asking.
  const [answer, setAnswer] = useState<ChannelAnswer<'dictation:status'>>()
  useEffect(() => {
    // An answer can arrive after the row is gone or has got another id. The cleanup clears this
    // flag, so that a late answer is dropped and does not overwrite the state of the next
    // provider.
    let isShown = true
    const show = (next: ChannelAnswer<'dictation:status'>) => isShown && setAnswer(next)
    // A call that itself fails is treated like a negative answer. The row then reads as
    // unreachable and does not go on asking forever.
    invoke('dictation:status', { providerId: id }).then(show, () => show({ ok: false, code: 'service-error' }))
    return () => void (isShown = false)
  }, [id])
  // Three cases: no answer yet, the name of the model that would write down the speech, or the
  // reason why the provider cannot be used.
  const fact = !answer
    ? t('dictation.asking')
    : answer.ok
      ? answer.model
      : t(`dictation.reasons.${reasonOf(answer.code)}`)
  // `aria-disabled` only announces the state and does not stop clicks, so the handler has to check
  // the answer itself.
  return (
    <ListRow
      aria-current={isChosen || undefined}
      // Not `disabled`, so that it keeps the focus during the test.
      aria-disabled={!answer?.ok}
      onClick={() => answer?.ok && onChoose()}
      className="aria-disabled:text-muted"
    >
      <span className="truncate">{name}</span>
      <span className="ml-auto shrink-0 text-secondary text-muted">{fact}</span>
      {isChosen && <Icon icon={Check} size="sm" />}
    </ListRow>
  )
}

/**
 * Folds the failure codes into the three reasons that have a text. "unsupported-provider" gives
 * "model", any code that starts with "credentials" gives "key", and the rest, such as
 * "service-error", gives "unreachable". A new code therefore lands in the last group unless it is
 * handled here.
 */
function reasonOf(code: DictationFailureCode): 'key' | 'model' | 'unreachable' {
  if (code === 'unsupported-provider') return 'model'
  return code.startsWith('credentials') ? 'key' : 'unreachable'
}
