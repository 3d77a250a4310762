/*
 * Draws a notice above which nothing shows while no agent is at work, with a button that opens the
 * tasks panel.
 */
import { type ComposerPlace, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { Button, NoticeLine } from '../ui/index.ts'
import { isAtWork, openedTask, useSessionTasks } from './sessionTasks.ts'

/** Says how many agents work for the one of the session, and leads to them. */
export function AgentsLine({ sessionId }: ComposerPlace) {
  // The hooks below need a session id, so they live in a component of their own.
  return sessionId === undefined ? null : <LineOfSession sessionId={sessionId} />
}

function LineOfSession({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { openPanel } = useWorkbench()
  const working = useSessionTasks(sessionId).filter(isAtWork)
  // Counted among the working ones: three at work, one of them waiting, gives 3 and 1.
  const waiting = working.filter(({ pendingApproval }) => pendingApproval).length
  if (working.length === 0) return null
  const show = () => {
    // Cleared first, so that the panel shows the list and not the agent opened last.
    openedTask.set(undefined)
    openPanel('tasks')
  }
  return (
    <NoticeLine
      action={
        <Button size="sm" variant="secondary" onClick={show}>
          {t('agents.show')}
        </Button>
      }
    >
      {t('agents.working', { count: working.length })}
      {waiting > 0 && t('agents.waiting', { count: waiting })}
    </NoticeLine>
  )
}
