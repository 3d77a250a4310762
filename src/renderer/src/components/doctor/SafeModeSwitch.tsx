/*
 * Shows safe mode as a switch, with a button for each component that is kept out. Every change
 * goes through `setSafeMode` with the whole state, never a part of it, and what is drawn comes
 * from the `safeMode` store. While a change is under way the buttons for the components are
 * disabled.
 */
import { X } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { Button, Icon, InlineError, Switch, useAttempt } from '../ui/index.ts'
import { safeMode, setSafeMode } from './doctorReadings.ts'

/** Keeps rules, hooks and plug-ins away from agents, to find out whether these are what goes wrong. */
export function SafeModeSwitch() {
  const { t } = useTranslation()
  const { value, error: damage } = useStore(safeMode)
  const { isBusy, error, attempt } = useAttempt()
  // Neither a value nor an error means that the state has not been read yet, and a switch drawn
  // now would show a guess.
  if (!value && damage === null) return null
  // A damaged setting keeps everything out, so it can only be turned off.
  const { enabled, isolated } = damage === null && value ? value : { enabled: true, isolated: [] }
  // Turning it on isolates both components again, also one that was let in before. Turning it off
  // empties the list.
  const change = (next: boolean) =>
    void attempt(() => setSafeMode({ enabled: next, isolated: next ? ['project', 'plugins'] : [] }))
  return (
    <div className="flex flex-col gap-2">
      <SettingRow label={t('doctor.checks.safe-mode')} hint={t('doctor.safeModeHint')}>
        <Switch aria-label={t('doctor.checks.safe-mode')} checked={enabled} onCheckedChange={change} />
      </SettingRow>
      {isolated.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {isolated.map((component) => (
            <Button
              key={component}
              size="sm"
              variant="secondary"
              title={t('doctor.letIn')}
              disabled={isBusy}
              onClick={() =>
                void attempt(() =>
                  setSafeMode({ enabled: true, isolated: isolated.filter((other) => other !== component) }),
                )
              }
            >
              {t(`doctor.isolated.${component}`)}
              <Icon icon={X} size="sm" />
            </Button>
          ))}
        </div>
      )}
      {error !== undefined && <InlineError>{error}</InlineError>}
    </div>
  )
}
