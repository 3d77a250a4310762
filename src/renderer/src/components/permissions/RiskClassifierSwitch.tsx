/*
 * Ties a switch to the setting `permissions.auxiliaryRiskClassifier`. It stands at off while no
 * value is known, and a damaged value adds an error below the row.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { SESSION_MODE_LABEL } from '../sessions/ModeMenu.tsx'
import { InlineError, Switch } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'

/** Whether a model looks at what a session's mode lets agents do without asking. */
export function RiskClassifierSwitch() {
  const { t } = useTranslation()
  const [isOn, setOn, , isDamaged] = useConfigValue('permissions.auxiliaryRiskClassifier')
  // The hint takes the name of the `yolo` mode from the labels of the mode menu, so both places
  // call it the same.
  return (
    <SectionCard title={t('permissions.unasked')}>
      <SettingRow
        label={t('permissions.classifier')}
        hint={t('permissions.classifierHint', { mode: t(SESSION_MODE_LABEL.yolo) })}
      >
        <Switch
          aria-label={t('permissions.classifier')}
          checked={isOn ?? false}
          onCheckedChange={(checked) => setOn(checked)}
        />
      </SettingRow>
      {isDamaged && <InlineError>{t('settings.valueDamaged')}</InlineError>}
    </SectionCard>
  )
}
