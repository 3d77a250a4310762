/*
 * Offers a switch for `ultra.agentsUseWorktrees` and warns when it is on but copies cannot be
 * used. The setting comes from the config, the ability from a separate call, and the warning needs
 * both.
 */
import { useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, useConfigValue, useStore } from '../../store/index.ts'
import { InlineError, Switch } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'

/** Where agents work that share a plan. */
export function PlanAgentsAccess() {
  const { t } = useTranslation()
  const [usesCopies, setUsesCopies, , isDamaged] = useConfigValue('ultra.agentsUseWorktrees')
  // The initializer of `useState` runs once, so renders share one reading instead of making a new
  // one each time.
  const [reading] = useState(() => new SharedReading({ read: () => invoke('ultra:canUseCopies') }))
  // The value is undefined until an answer is there, hence the comparison with `false` below: no
  // warning flashes up meanwhile.
  const { value: canUseCopies } = useStore(reading)
  return (
    <SectionCard title={t('permissions.planAgents')}>
      <SettingRow label={t('permissions.planCopies')} hint={t('permissions.planCopiesHint')}>
        <Switch
          aria-label={t('permissions.planCopies')}
          checked={usesCopies ?? false}
          onCheckedChange={(isOn) => setUsesCopies(isOn)}
        />
      </SettingRow>
      {isDamaged && <InlineError>{t('settings.valueDamaged')}</InlineError>}
      {usesCopies && canUseCopies === false && <p className="text-warning">{t('permissions.planCopiesOldGit')}</p>}
    </SectionCard>
  )
}
