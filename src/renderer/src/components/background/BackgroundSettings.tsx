/*
 * Draws a card with one switch for each of two preferences about running without a window. The
 * switches read a single module-wide `SharedReading`; a flip sends the whole set of preferences
 * and publishes the answer, so a switch shows what came back, not what was asked for.
 */
import type { BackgroundPrefs } from '@loomdesk/ipc/areas/background'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { SharedReading, tellFailure, useStore } from '../../store/index.ts'
import { InlineError, Switch } from '../ui/index.ts'
import { SectionCard } from '../ui/SectionCard.tsx'
import { SettingRow } from '../ui/SettingRow.tsx'

const stored = new SharedReading({ read: () => invoke('system:backgroundPrefs') })

/** Whether the application goes on without its window, and starts by itself. It shows what has become of each choice. */
export function BackgroundSettings() {
  const { t } = useTranslation()
  const { value: prefs, error } = useStore(stored)
  // `prefs!` holds because the switches are drawn only once `prefs` is there. From `{
  // keepRunningOnClose: true, openAtLogin: false }`, a choice of `{ openAtLogin: true }` sends
  // both as true.
  const choose = async (choice: Partial<BackgroundPrefs>) =>
    stored.publish(await invoke('system:setBackgroundPrefs', { ...prefs!, ...choice }))
  const rows = [
    { name: 'keepRunningOnClose', label: t('background.keepRunning'), hint: t('background.keepRunningHint') },
    { name: 'openAtLogin', label: t('background.openAtLogin'), hint: undefined },
  ] as const
  return (
    <SectionCard title={t('background.title')}>
      {error !== null && <InlineError onRetry={() => stored.reload()}>{error}</InlineError>}
      {prefs &&
        rows.map(({ name, label, hint }) => (
          <SettingRow key={name} label={label} hint={hint}>
            <Switch
              aria-label={label}
              checked={prefs[name]}
              onCheckedChange={(isOn) => void tellFailure(choose({ [name]: isOn }), t('background.title'))}
            />
          </SettingRow>
        ))}
    </SectionCard>
  )
}
