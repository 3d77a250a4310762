import type { TurnMenuEntryProps } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { useSession } from '../sessions/index.ts'
import { SwitchRow } from '../ui/SwitchRow.tsx'

/** Whether several agents do the tasks of the session's plan, and whether the fastest ones do. */
export function UltraSwitches({ settings: { sessionId, ultraMode, setUltraMode } }: TurnMenuEntryProps) {
  const { t } = useTranslation()
  const { raridAzevu = false } = useSession(sessionId ?? '') ?? {}
  return (
    <>
      <SwitchRow name="Ultradesk" hint={t('plans.ultraHint')} isOn={ultraMode} onChange={setUltraMode} />
      {/* Who is fast is measured in each session. */}
      {ultraMode && sessionId !== undefined && (
        <SwitchRow
          name="RaridAzevu"
          hint={t('plans.fastHint')}
          isOn={raridAzevu}
          onChange={(enabled) =>
            void tellFailure(invoke('session:setRaridAzevu', { sessionId, enabled }), t('plans.ultraFailed'))
          }
        />
      )}
    </>
  )
}
