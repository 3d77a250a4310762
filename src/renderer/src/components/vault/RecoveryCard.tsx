/*
 * Replaces the recovery key after the person has confirmed what that means. The button only opens
 * the dialog; the request goes out on confirming, by way of `askAsOwner`, and a failure is told by
 * `tellFailure`.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Button, ConfirmModal } from '../ui/index.ts'
import type { useOwner } from './useOwner.tsx'
import { changeVault } from './vault.ts'

/** For whoever has lost the recovery key, or never kept it. */
export function RecoveryCard({ askAsOwner }: Pick<ReturnType<typeof useOwner>, 'askAsOwner'>) {
  const { t } = useTranslation()
  const [isAsking, setAsking] = useState(false)
  // The request is handed over as a function, so that `askAsOwner` decides when it is sent.
  // Calling `invoke` right here would send it before the owner was asked.
  const renew = () => changeVault(askAsOwner(() => invoke('vault:renewRecoveryKey')))
  return (
    <SectionCard title={t('vault.recoveryKey')}>
      <div className="flex flex-col items-start gap-2">
        <p className="text-pretty text-muted">{t('vault.renewHint')}</p>
        <Button variant="secondary" onClick={() => setAsking(true)}>
          {t('vault.renew')}
        </Button>
      </div>
      <ConfirmModal
        open={isAsking}
        onOpenChange={setAsking}
        title={t('vault.renewTitle')}
        description={t('vault.renewConsequence')}
        confirmLabel={t('vault.renew')}
        cancelLabel={t('common.cancel')}
        onConfirm={() => void tellFailure(renew(), t('vault.failed'))}
      />
    </SectionCard>
  )
}
