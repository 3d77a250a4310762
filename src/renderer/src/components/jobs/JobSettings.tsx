/*
 * Lets the person choose what happens when a background job ends. The choice is read from and
 * written to one config value through useConfigValue, so the component keeps no copy of its own.
 */
import type { CompletionMode } from '@loomdesk/ipc/areas/backgroundJob'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { Select } from '../ui/index.ts'

export function JobSettings() {
  const { t } = useTranslation()
  // The default steps in for undefined, so the select shows "pending" as long as no value is
  // there. Showing it does not write it to the config.
  const [mode = 'pending', setMode] = useConfigValue('backgroundJobs.completionMode')
  return (
    <SectionCard title={t('jobs.settings')}>
      <SettingRow label={t('jobs.completionMode')} hint={t('jobs.completionModeHint')}>
        <Select
          aria-label={t('jobs.completionMode')}
          options={[
            { value: 'pending', label: t('jobs.completionModes.pending') },
            { value: 'auto', label: t('jobs.completionModes.auto') },
            { value: 'notify', label: t('jobs.completionModes.notify') },
          ]}
          value={mode}
          onChange={(event) => setMode(event.target.value as CompletionMode)}
          className="w-full"
        />
      </SettingRow>
    </SectionCard>
  )
}
