/*
 * Works out from the plan, its automatic mode, the assignments and the worker which notices stand
 * above the tasks, and renders them. The conditions build on each other: the stop reason decides
 * whether the agent was to go on, and that decides whether ready or failed tasks deserve a notice.
 * Several notices can show at once, and those about going on offer the same ContinueButton. Goal
 * and RestNotice are kept apart since they have hooks of their own: one asks for a new text, the
 * other runs a timer.
 */
import { Ellipsis } from 'lucide-react'
import { useEffect, useState } from 'react'
import { droppedDependencyOrphans, readyItems } from '../../../../shared/plans/planGraph.ts'
import { useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { useSession } from '../sessions/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
} from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { AgentsNotice } from './AgentsNotice.tsx'
import { ContinueButton } from './ContinueButton.tsx'
import { Notice, type NoticeProps } from './Notice.tsx'
import { findWorker, type PlanPlace } from './planCache.ts'
import { countTasksForAgents, describeStop, findStopReason, isAtRest, waitsForBranch } from './stopReason.ts'
import { TaskDependenciesDialog } from './TaskDependenciesDialog.tsx'
import type { KnownPlan } from './useSessionPlan.ts'

/** What the plan is for, and what waits for the person. */
export function PlanNotices({ place, plan, auto, assignments, heldNotices, edits }: KnownPlan & { place: PlanPlace }) {
  const { t } = useTranslation()
  const { openDialog } = useWorkbench()
  // Falls back to an empty id, since the hook below has to run on every render, also where no
  // session works on the plan.
  const workerId = findWorker(place) ?? ''
  const worker = useSession(workerId)
  // One orphan is shown at a time, and the others are just counted. Of 3 orphans, the notice names
  // the first and gets a count of 2.
  const [orphan, ...others] = droppedDependencyOrphans(plan.items)
  const held = assignments.filter(waitsForBranch)
  // A ready task whose assignment waits for its branch does not count. If A and B are ready and A
  // waits, B still makes this true; if A is the only one, it is false.
  const hasReadyTasks = readyItems(plan.items).some(({ id }) => !held.some(({ itemId }) => itemId === id))
  const stopReason = findStopReason(plan, auto, worker)
  // Any mode but 'off' counts here, as long as nothing has stopped the agent.
  const wasToGoOn = auto.mode !== 'off' && !stopReason
  // An agent looks for its next task when a turn ends. What became ready later would wait unnoticed.
  const isForgotten = wasToGoOn && heldNotices === 0 && isAtRest(worker) && hasReadyTasks
  // A failed assignment counts only while its task is still blocked. Once the task gets another
  // status or leaves the plan, the failure is no longer told.
  const failed = assignments.filter(
    ({ itemId, hasFailed }) => hasFailed && plan.items.some(({ id, status }) => id === itemId && status === 'blocked'),
  )
  // Leaves out the forgotten case, or two notices with the same button would show for one resting
  // agent.
  const canTryAgain = failed.length > 0 && wasToGoOn && !isForgotten && worker?.ultraMode && isAtRest(worker)
  const forAgents = countTasksForAgents({ plan, auto, assignments, heldNotices }, worker)
  // One element for all notices that need it, so the button has the same label and effect wherever
  // it shows.
  const goOn = <ContinueButton {...{ plan, auto, edits, heldNotices, worker }} size="sm" />
  return (
    <>
      {auto.goal && <Goal auto={auto} edits={edits} goal={auto.goal} />}
      {workerId && <AgentsNotice sessionId={workerId} {...{ assignments, auto, edits }} />}
      {stopReason && (
        <Notice tone={stopReason === 'goal_met' ? 'calm' : 'waiting'} action={stopReason !== 'goal_met' && goOn}>
          {describeStop(stopReason, auto)}
        </Notice>
      )}
      {isForgotten && <RestNotice action={goOn} />}
      {forAgents > 0 && <Notice action={goOn}>{t('planPanel.agentsReady', { count: forAgents })}</Notice>}
      {canTryAgain && <Notice action={goOn}>{t('planPanel.agentsFailed', { count: failed.length })}</Notice>}
      {heldNotices > 0 && <Notice action={goOn}>{t('planPanel.heldNotices', { count: heldNotices })}</Notice>}
      {orphan && (
        <Notice
          action={
            <Button
              size="sm"
              variant="secondary"
              onClick={() => openDialog(TaskDependenciesDialog, { ...place, item: orphan.item })}
            >
              {t('planPanel.dependencies')}
            </Button>
          }
        >
          {t('planPanel.orphan', {
            task: orphan.item.title,
            dropped: orphan.droppedDeps.map(({ title }) => title).join(', '),
            count: others.length,
          })}
        </Notice>
      )}
    </>
  )
}

/** Says that the agent rests. It waits a moment, since an agent often goes on at once after a turn. */
function RestNotice({ action }: Pick<NoticeProps, 'action'>) {
  const { t } = useTranslation()
  const [isLasting, setLasting] = useState(false)
  useEffect(() => {
    // The cleanup drops the timer, so if the notice is taken away after 800 ms, nothing has been
    // shown. The next rest mounts it anew and waits the full 1.5 seconds again.
    const timer = setTimeout(() => setLasting(true), 1500)
    return () => clearTimeout(timer)
  }, [])
  return isLasting && <Notice action={action}>{t('planPanel.resting')}</Notice>
}

/**
 * Passes the goal on its own as well, because the caller's check that it exists does not carry
 * over to the type of `auto`.
 */
type GoalProps = Pick<KnownPlan, 'auto' | 'edits'> & { goal: NonNullable<KnownPlan['auto']['goal']> }

function Goal({ auto, edits, goal }: GoalProps) {
  const { t } = useTranslation()
  const { ask } = useWorkbench()
  const change = (work: Promise<void>) => void tellFailure(work, t('planPanel.autoFailed'))
  const edit = async () => {
    const condition = await ask({ title: t('planPanel.editGoal'), initialValue: goal.condition })
    // An empty answer changes nothing. Removing the goal has its own entry in the menu.
    if (condition) change(edits.editGoal(condition))
  }
  // Any mode other than 'auto' offers to resume, so the menu shows either pause or resume, but not
  // both.
  const isOn = auto.mode === 'auto'
  return (
    <Notice
      tone="calm"
      action={
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton icon={Ellipsis} size="sm" label={t('planPanel.goalMenu')} />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuItem onSelect={() => void edit()}>{t('planPanel.editGoal')}</DropdownMenuItem>
            <DropdownMenuItem onSelect={() => change(edits.commandGoal(isOn ? 'pause' : 'resume'))}>
              {t(isOn ? 'planPanel.pauseGoal' : 'planPanel.resumeGoal')}
            </DropdownMenuItem>
            <DropdownMenuItem onSelect={() => change(edits.commandGoal('clear'))}>
              {t('planPanel.clearGoal')}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      }
    >
      <span className="text-muted">{t('planPanel.goal')}</span> {goal.condition}
    </Notice>
  )
}
