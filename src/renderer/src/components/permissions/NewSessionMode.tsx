/*
 * Shows and stores the setting `defaultMode` through a select. The config value is the only state:
 * a choice goes out through `setMode`, and field and hint follow whatever value the hook gives
 * back. A damaged value adds an error below the field.
 */
import type { SessionMode } from '@loomdesk/ipc'
import { SESSION_MODES } from '@loomdesk/ipc/page'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { SESSION_MODE_HINT, SESSION_MODE_LABEL } from '../sessions/ModeMenu.tsx'
import { InlineError, Select } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'

/** What agents of new sessions may do, until the person chooses another mode there. */
export function NewSessionMode() {
  const { t } = useTranslation()
  const [mode, setMode, , isDamaged] = useConfigValue('defaultMode')
  const modes = SESSION_MODES.map((value) => ({ value, label: t(SESSION_MODE_LABEL[value]) }))
  // While no mode is known, an empty option that cannot be chosen comes first. Without it the
  // browser would show the first real mode as if it were set.
  return (
    <SectionCard title={t('permissions.newSessions')}>
      <SettingRow label={t('permissions.firstMode')} hint={mode && t(SESSION_MODE_HINT[mode])}>
        <Select
          aria-label={t('permissions.firstMode')}
          options={mode ? modes : [{ value: '', label: '', disabled: true }, ...modes]}
          value={mode ?? ''}
          onChange={(event) => setMode(event.target.value as SessionMode)}
          className="w-full"
        />
        {isDamaged && <InlineError className="mt-2">{t('settings.valueDamaged')}</InlineError>}
      </SettingRow>
    </SectionCard>
  )
}
