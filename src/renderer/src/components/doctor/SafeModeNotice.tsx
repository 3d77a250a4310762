/*
 * Draws a warning with a button to the advanced settings while safe mode isolates `project` or its
 * setting cannot be read, and nothing otherwise. With only `plugins` isolated it stays away.
 */
import { useWorkbench } from '../../contributions/workbench.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, StatusMark } from '../ui/index.ts'
import { safeMode } from './doctorReadings.ts'

/** Says where rules, skills and hooks are listed why most of them are missing. */
export function SafeModeNotice() {
  const { t } = useTranslation()
  const { openView } = useWorkbench()
  // Before the first answer both are empty: `value` is undefined and `damage` null, so the notice
  // does not flash up while the state is read.
  const { value, error: damage } = useStore(safeMode)
  // A damaged setting keeps everything out.
  if (damage === null && !value?.isolated.includes('project')) return null
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-block border border-border bg-surface px-4 py-3">
      <div className="flex min-w-0 grow basis-60 items-start gap-2">
        <StatusMark tone="warning" label={t('doctor.checks.safe-mode')} className="mt-0.5" />
        <p className="min-w-0 text-pretty">{t('doctor.safeModeNotice')}</p>
      </div>
      <Button size="sm" variant="secondary" onClick={() => openView('settings', { section: 'advanced' })}>
        {t('doctor.command')}
      </Button>
    </div>
  )
}
