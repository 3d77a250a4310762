import { TriangleAlert } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { Icon } from '../ui/index.ts'
import { formatIsoTime, nameEvent } from './automationLook.ts'

interface ScheduleFactsProps {
  /** When the automation runs, as the application has understood it. */
  scheduleLabel?: string
  eventType?: string
  endsAt?: string
  /** Computed from what is stored, so that a time that was understood wrongly is seen. Null when there is none. */
  next?: string | null
  /** Why it never runs. */
  problem?: string
}

/** When an automation runs, and until when. */
export function ScheduleFacts({ scheduleLabel, eventType, endsAt, next, problem }: ScheduleFactsProps) {
  const { t } = useTranslation()
  const facts = [
    next && t('automations.next', { time: next }),
    next === null && !eventType && t('automations.noNext'),
    endsAt ? t('automations.ends', { time: formatIsoTime(endsAt) }) : t('automations.noEnd'),
  ]
  return (
    <section
      aria-label={t('automations.understood')}
      className="flex flex-col gap-1 rounded-block border border-border bg-surface px-4 py-3"
    >
      <h3 className="text-secondary text-muted">{t('automations.understood')}</h3>
      <p className="font-medium text-pretty wrap-anywhere">
        {eventType ? t('automations.byEvent', { eventType: nameEvent(eventType) }) : (scheduleLabel ?? '–')}
      </p>
      {problem === undefined ? (
        <p className="text-pretty tabular-nums">{facts.filter(Boolean).join(' · ')}</p>
      ) : (
        <p className="flex items-start gap-2 text-pretty wrap-anywhere text-error">
          <Icon icon={TriangleAlert} className="mt-0.5" />
          {problem}
        </p>
      )}
      <p className="text-secondary text-pretty text-muted">{t('automations.runsWhileOpen')}</p>
    </section>
  )
}
