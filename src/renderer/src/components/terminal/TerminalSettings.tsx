/*
 * Lets a person choose the terminal's colour scheme and stores it under a config key. PtyTerminal
 * reads the same key and applies the colours again when the value changes, so a terminal on show
 * follows.
 */
import type { Settings } from '@loomdesk/ipc'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Select } from '../ui/index.ts'

/**
 * The cast on change is not checked, so the option values must stay within what the setting's type
 * allows.
 */
export function TerminalSettings() {
  const { t } = useTranslation()
  const [scheme, setScheme] = useConfigValue('terminal.scheme', 'theme')
  return (
    <SectionCard title={t('workspace.terminal')}>
      <SettingRow label={t('terminal.scheme')}>
        <Select
          aria-label={t('terminal.scheme')}
          options={[
            { value: 'theme', label: t('terminal.schemeTheme') },
            { value: 'green', label: t('terminal.schemeGreen') },
            { value: 'amber', label: t('terminal.schemeAmber') },
          ]}
          value={scheme}
          onChange={(event) => setScheme(event.target.value as Settings['terminal.scheme'])}
          className="w-full"
        />
      </SettingRow>
    </SectionCard>
  )
}
