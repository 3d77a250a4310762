/*
 * Puts together the general settings: theme, language, accessibility and keyboard shortcuts. Theme
 * and language come from shared hooks, and a choice goes straight back through them, without a
 * button to save. The shortcuts are left out on a touch device.
 */
import { languages, useTranslation } from '../../i18n/index.ts'
import { useLanguage } from '../../store/index.ts'
import { isTouch, SegmentedControl, useTheme } from '../ui/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { AccessibilitySection } from './AccessibilitySection.tsx'
import { ShortcutFields } from './ShortcutFields.tsx'

/**
 * Each name is written in its own language and not translated, so a person finds theirs whatever
 * language is set now. The keys have to cover every entry of `languages`, which is what the
 * control runs through: a language without a name here would have no label.
 */
const languageNames = { en: 'English', es: 'Español' }

export function GeneralSection() {
  const { t } = useTranslation()
  const { themeChoice, setAppearance } = useTheme()
  const [language, chooseLanguage] = useLanguage()
  return (
    <>
      <SectionCard title={t('settings.display')}>
        <SettingRow label={t('settings.theme')}>
          <SegmentedControl
            label={t('settings.theme')}
            options={[
              { value: 'system', label: t('settings.themeSystem') },
              { value: 'dark', label: t('settings.themeDark') },
              { value: 'light', label: t('settings.themeLight') },
            ]}
            value={themeChoice}
            onValueChange={(theme) => setAppearance({ theme })}
            className="*:flex-1"
          />
        </SettingRow>
        <SettingRow label={t('settings.language')}>
          <SegmentedControl
            label={t('settings.language')}
            options={languages.map((value) => ({ value, label: languageNames[value] }))}
            value={language}
            onValueChange={chooseLanguage}
            className="*:flex-1"
          />
        </SettingRow>
      </SectionCard>
      <AccessibilitySection />
      {!isTouch() && (
        <SectionCard title={t('settings.keybindings')}>
          <ShortcutFields />
        </SectionCard>
      )}
    </>
  )
}
