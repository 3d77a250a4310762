/*
 * Explains how to get a first automation, as a numbered list of translated steps.
 */
import { useTranslation } from '../../i18n/index.ts'

/**
 * Each name is part of two translation keys: 'Session' gives automations.scheduledStepSession and
 * automations.scheduledStepSessionHint. Renaming one means renaming both keys, and the order here
 * gives the numbers.
 */
const STEPS = ['Session', 'Request', 'Review'] as const

/** How people get their first automation: they ask an agent for it. */
export function CreationGuide() {
  const { t } = useTranslation()
  return (
    <>
      <p className="text-pretty text-muted">{t('automations.scheduledEmptyHint')}</p>
      <section className="flex flex-col gap-3">
        <h2 className="font-semibold">{t('automations.scheduledHow')}</h2>
        <ol className="flex flex-col gap-3">
          {STEPS.map((step, index) => (
            <li key={step} className="grid grid-cols-[20px_1fr] gap-x-2">
              <span className="text-right text-subtle tabular-nums">{index + 1}</span>
              <div>
                <p className="font-medium">{t(`automations.scheduledStep${step}`)}</p>
                <p className="text-pretty text-muted">{t(`automations.scheduledStep${step}Hint`)}</p>
              </div>
            </li>
          ))}
        </ol>
      </section>
    </>
  )
}
