import { useState, type ReactNode } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { ConfirmModal } from './dialogs.tsx'

/**
 * Lets nobody leave behind by mistake what is not saved yet: `leave` asks first while something is. The caller renders
 * `question`.
 */
export function useLeaving(isChanged: boolean, onLeave: () => void): { leave(): void; question: ReactNode } {
  const { t } = useTranslation()
  const [isAsking, setAsking] = useState(false)
  const question = (
    <ConfirmModal
      open={isAsking}
      onOpenChange={setAsking}
      destructive
      title={t('leaving.title')}
      description={t('leaving.hint')}
      confirmLabel={t('leaving.confirm')}
      cancelLabel={t('common.cancel')}
      onConfirm={onLeave}
    />
  )
  return { leave: () => (isChanged ? setAsking(true) : onLeave()), question }
}
