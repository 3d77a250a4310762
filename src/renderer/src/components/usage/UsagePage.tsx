/*
 * Shows the month's usage of each account in the report, with the switch for recording and a
 * button to read again. The accounts follow metricsEnabled of the report rather than the switch,
 * so their figures fit the report they came with. Report and history are shared readings, which is
 * why refreshing here also renews the history shown by MetricsSection.
 */
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { formatMonth } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useConfigValue, useStore } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { IconButton, InlineError, Switch } from '../ui/index.ts'
import { AccountUsage } from './AccountUsage.tsx'
import { metricsHistory, usageReport } from './usageReadings.ts'

/** What each account took this month. */
export function UsagePage() {
  const { t } = useTranslation()
  const [isRecording, setRecording] = useConfigValue('metrics.enabled', false)
  const { value: report, error } = useStore(usageReport)
  // Turns the icon while the refresh runs. The button stays enabled meanwhile.
  const [isReading, setReading] = useState(false)
  const refresh = async () => {
    setReading(true)
    // Both are read at the same time, and the icon stops only when the slower one is done.
    await Promise.all([usageReport.reload(), metricsHistory.reload()])
    setReading(false)
  }
  return (
    <SectionCard title={t('usage.month')}>
      <SettingRow label={t('usage.record')} hint={t('usage.recordHint')}>
        <Switch aria-label={t('usage.record')} checked={isRecording} onCheckedChange={setRecording} />
      </SettingRow>
      <div className="flex items-center justify-between gap-2">
        <p className="text-muted">{report ? formatMonth(report.month) : error && <InlineError>{error}</InlineError>}</p>
        <IconButton
          icon={RefreshCw}
          label={t('usage.refresh')}
          className={isReading ? 'motion-safe:[&>svg]:animate-spin' : undefined}
          onClick={() => void refresh()}
        />
      </div>
      {report?.providers.length === 0 && <p className="text-muted">{t('usage.noProviders')}</p>}
      {report?.providers.map((provider) => (
        <AccountUsage key={provider.id} provider={provider} isRecorded={report.metricsEnabled} />
      ))}
    </SectionCard>
  )
}
