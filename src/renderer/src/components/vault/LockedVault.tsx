/*
 * Asks for the password or recovery key of a locked vault, and offers a way to start anew to those
 * who have lost both. `step` leads from the form through a warning to `NewVault`, whose cancel
 * button leads back to the form. What was typed lives in `useProof` here and so outlasts that
 * detour.
 */
import { type FormEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, ConfirmModal, useAttempt } from '../ui/index.ts'
import { NewVault } from './NewVault.tsx'
import { ProofFields, useProof } from './ProofFields.tsx'
import { changeVault } from './vault.ts'

export function LockedVault() {
  const { t } = useTranslation()
  const { readProof, ...fields } = useProof()
  const { isBusy, error, attempt } = useAttempt()
  // Confirming sets 'begin', and the dialog may report its closing as well. Its handler therefore
  // leaves 'begin' alone and returns to 'unlock' only from 'ask'.
  const [step, setStep] = useState<'unlock' | 'ask' | 'begin'>('unlock')
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // `readProof` rather than `proof`, since it tidies a recovery key copied by hand.
    void attempt(() => changeVault(invoke('vault:unlock', readProof())))
  }
  // Must stay below the hooks, which React needs to run in the same order at each render.
  if (step === 'begin') return <NewVault onCancel={() => setStep('unlock')} />
  return (
    <SectionCard title={t('vault.lockedTitle')}>
      <form noValidate autoComplete="off" onSubmit={submit} className="flex flex-col gap-4">
        <ProofFields {...fields} error={error} />
        <div className="flex flex-wrap gap-2">
          <Button type="submit" disabled={isBusy || fields.proof.password === ''}>
            {t('vault.unlock')}
          </Button>
          <Button variant="ghost" onClick={() => setStep('ask')}>
            {t('vault.lost')}
          </Button>
        </div>
      </form>
      <ConfirmModal
        open={step === 'ask'}
        onOpenChange={(isOpen) => setStep((now) => (isOpen || now === 'begin' ? now : 'unlock'))}
        destructive
        title={t('vault.lostTitle')}
        description={t('vault.lostHint')}
        confirmLabel={t('vault.lostConfirm')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => setStep('begin')}
      />
    </SectionCard>
  )
}
