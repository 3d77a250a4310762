/*
 * Lets a person choose how colours are told apart, and shows the effect right below the choice.
 * The value comes from the theme and goes back to it at once, so there is nothing to save and no
 * state is kept here.
 */
import { useTranslation } from '../../i18n/index.ts'
import { Select, TaskStatusPill, useTheme, type ColorVision } from '../ui/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'

export function AccessibilitySection() {
  const { t } = useTranslation()
  // Only `colorVision` is handed over on a change, just as the theme setting hands over only
  // `theme`. The cast in the handler rests on the option values below, so they must stay names
  // that `ColorVision` knows.
  const { colorVision, setAppearance } = useTheme()
  return (
    <SectionCard title={t('settings.accessibility')}>
      <SettingRow label={t('settings.colorVision')} hint={t('settings.colorVisionHint')}>
        <div className="grid gap-2">
          <Select
            aria-label={t('settings.colorVision')}
            options={[
              { value: 'default', label: t('settings.colorVisionDefault') },
              { value: 'red-green', label: t('settings.colorVisionRedGreen') },
              { value: 'blue-yellow', label: t('settings.colorVisionBlueYellow') },
            ]}
            value={colorVision}
            onChange={(event) => setAppearance({ colorVision: event.target.value as ColorVision })}
            className="w-full"
          />
          {/* What the choice changes. */}
          <div aria-hidden className="flex gap-2">
            <TaskStatusPill status="in_progress" />
            <TaskStatusPill status="done" />
            <TaskStatusPill status="blocked" />
          </div>
        </div>
      </SettingRow>
    </SectionCard>
  )
}
