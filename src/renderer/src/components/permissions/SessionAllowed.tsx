import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { AllowanceCard } from './AllowanceCard.tsx'
import { usePermissionReading } from './usePermissionReading.ts'

/** What the person has answered with "This session", each with the way to take it back. */
export function SessionAllowed({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { value, error } = usePermissionReading(() => invoke('permission:sessionAllowedList', { sessionId }))
  return (
    <AllowanceCard
      title={t('permissions.allowedInSession')}
      emptyNote={t('permissions.allowedNothingInSession')}
      allowances={value}
      error={error}
      onRevoke={(allowance) => invoke('permission:sessionAllowedRevoke', { sessionId, allowance })}
    />
  )
}
