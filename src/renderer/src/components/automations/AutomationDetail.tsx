/*
 * Shows one automation, or an empty editor when there is no id yet. A known automation is read
 * from its store by id and handed to the editor together with its actions, schedule facts and
 * results. Until there is a value, a plain page tells whether it is loading, failed or gone.
 * Running and removing go through the approver, and a successful removal leads back through
 * `onBack`.
 */
import type { Automation, AutomationDetails } from '@loomdesk/ipc/areas/scheduler'
import { Play, Trash2 } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Button, Icon, IconButton, InlineError, Spinner, useAttempt } from '../ui/index.ts'
import { SubPage } from '../ui/SubPage.tsx'
import { remove, runNow, tellChange } from './automationChanges.ts'
import { AutomationEditor } from './AutomationEditor.tsx'
import { StatusSwitch } from './AutomationsList.tsx'
import { automationOf } from './automationStore.ts'
import { ResultsPanel } from './ResultsPanel.tsx'
import { ScheduleFacts } from './ScheduleFacts.tsx'
import { useApprover } from './useApprover.ts'

interface AutomationDetailProps {
  /** Null for a new one. */
  scheduleId: string | null
  onBack(): void
  onCreated(automation: Automation): void
}

/** One automation: when it runs, what has come of it, and all that the person can change. */
export function AutomationDetail({ scheduleId, onBack, onCreated }: AutomationDetailProps) {
  // Only this branch passes `onCreated`. The known case is a component of its own, so its hooks
  // run only with a real id.
  if (scheduleId === null) return <AutomationEditor onBack={onBack} onCreated={onCreated} />
  return <KnownAutomation scheduleId={scheduleId} onBack={onBack} />
}

function KnownAutomation({ scheduleId, onBack }: { scheduleId: string; onBack(): void }) {
  const { t } = useTranslation()
  // `value` has three states: undefined while nothing has been read, null when the automation no
  // longer exists, and otherwise the automation.
  const { value: automation, error } = useStore(automationOf(scheduleId))
  // The value is tested before the error, so a failure that leaves the value in place does not
  // take the editor away from someone who is writing.
  if (automation) {
    return (
      <AutomationEditor
        automation={automation}
        action={<AutomationActions automation={automation} onRemoved={onBack} />}
        onBack={onBack}
      >
        <ScheduleFacts {...automation} next={automation.nextExecution?.label ?? null} />
        <ResultsPanel {...automation} />
      </AutomationEditor>
    )
  }
  return (
    <SubPage title={t('automations.title')} back={t('automations.allAutomations')} onBack={onBack}>
      {automation === null && <p className="text-muted">{t('automations.gone')}</p>}
      {automation === undefined && error !== null && (
        <InlineError onRetry={automationOf(scheduleId).reload}>{error}</InlineError>
      )}
      {automation === undefined && error === null && (
        <p className="flex items-center gap-2 text-muted">
          <Spinner />
          {t('automations.loading')}
        </p>
      )}
    </SubPage>
  )
}

/** What they do is asked about before it happens. */
function AutomationActions({ automation, onRemoved }: { automation: AutomationDetails; onRemoved(): void }) {
  const { t } = useTranslation()
  const approver = useApprover()
  // Both buttons share one `isBusy`, so a removal cannot be started from here while a run is being
  // requested, or the other way round. The switch beside them is not given this state.
  const { isBusy, attempt } = useAttempt()
  // `enabled` governs only the run button; an automation that is switched off can still be
  // removed.
  const { scheduleId, name, enabled } = automation
  return (
    <div className="flex shrink-0 items-center gap-2">
      <StatusSwitch automation={automation} />
      <Button
        variant="secondary"
        disabled={!enabled || isBusy}
        onClick={() =>
          void attempt(() => tellChange(runNow(scheduleId, approver), t('automations.notStarted', { name })))
        }
      >
        <Icon icon={Play} size="sm" />
        {t('automations.run')}
      </Button>
      <IconButton
        icon={Trash2}
        label={t('automations.remove')}
        disabled={isBusy}
        onClick={() =>
          void attempt(() =>
            tellChange(remove(automation, approver).then(onRemoved), t('automations.notRemoved', { name })),
          )
        }
      />
    </div>
  )
}
