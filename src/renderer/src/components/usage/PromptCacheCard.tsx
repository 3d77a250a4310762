/*
 * Shows how often requests kept or changed what a provider had seen before, and puts the latest
 * such finding into a sentence. Everything comes from the promptCache part of the shared usage
 * report; the catalogue of providers serves only to find a name. Until the report has both counts
 * and a latest finding, a note stands in their place.
 */
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { nameProvider } from '../providers/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { useProviders } from '../settings/useProviders.ts'
import { usageReport } from './usageReadings.ts'

/**
 * Sets the order in the grid. Each name is both a field of the metrics and the end of a text key,
 * so a new one needs both.
 */
const counts = ['observations', 'stable', 'legitimateChanges', 'reorders', 'baselines', 'notSupported'] as const

/** Whether providers could go on from what they knew of the requests, since the application has started. */
export function PromptCacheCard() {
  const { t } = useTranslation()
  const { value: report } = useStore(usageReport)
  const { metrics, latest } = report?.promptCache ?? {}
  const { catalog } = useProviders()
  // The account itself is looked for first, then the provider in the catalogue; if neither is
  // found, the sentence shows the bare provider id.
  const provider =
    report?.providers.find(({ id }) => id === latest?.accountId) ?? catalog.find(({ id }) => id === latest?.providerId)
  return (
    <SectionCard title={t('usage.promptCache')}>
      <p className="text-muted">{t('usage.promptCacheHint')}</p>
      {metrics && latest ? (
        <div className="flex flex-col gap-3">
          <dl className="grid grid-cols-2 gap-2 @md:grid-cols-3">
            {counts.map((name) => (
              <div key={name}>
                <dt className="text-secondary text-muted">{t(`usage.promptCacheCounts.${name}`)}</dt>
                <dd className="font-mono text-code tabular-nums">{metrics[name]}</dd>
              </div>
            ))}
          </dl>
          <p>
            {t(`usage.promptCacheLatest.${latest.classification}`, {
              provider: provider ? nameProvider(provider.name) : latest.providerId,
              segments: latest.changedSegments.join(', '),
            })}
          </p>
        </div>
      ) : (
        <p className="text-muted">{t('usage.promptCacheEmpty')}</p>
      )}
    </SectionCard>
  )
}
