/*
 * Offers the actions on one plan, from starting it to removing it. The items stand apart from the
 * button that opens them, so the menu of a sidebar line can hold the same ones. Permissions, the
 * phase and the status worked out from plan and session decide which items show; reserving,
 * releasing and handing over may show but be disabled. Changes go through the operations of the
 * project's plans. Renaming, reserving, releasing and removing report a failure through `tell`,
 * while handing over returns its promise to the dialog.
 */
import type { ProjectPlan } from '@loomdesk/ipc/areas/project'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { MAX_TITLE_LENGTH } from '@loomdesk/ipc/constants/title'
import { Ellipsis, HandHelping, Info, Lock, LockOpen, MessagesSquare, Pencil, Play, Trash2 } from 'lucide-react'
import { useContext } from 'react'
import { CircumstancesContext, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { plansOf, useHolder, useReservation } from '../projects/index.ts'
import { sessionActions } from '../sessions/index.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
} from '../ui/index.ts'
import { tellFailure } from '../../store/index.ts'
import { launchPlan } from './launchPlan.ts'
import { useProjectPlanStatus } from './planStatus.ts'
import { HandOverDialog, PlanInformationDialog, RemovePlanDialog } from './PlanDialogs.tsx'

interface PlanMenuProps {
  projectId: string
  plan: ProjectPlan
  /** The one that works on the plan. */
  session: SessionSummary | undefined
}

/** All that people can do with a plan of a project besides working on it. */
export function PlanMenu(props: PlanMenuProps) {
  const { t } = useTranslation()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon={Ellipsis} label={t('projectPlans.menu', { title: props.plan.title })} size="sm" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <PlanMenuItems {...props} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** The items of `PlanMenu`, to be put into another menu. */
export function PlanMenuItems({ projectId, plan, session }: PlanMenuProps) {
  const { t } = useTranslation()
  const workbench = useWorkbench()
  const { ask, openDialog } = workbench
  const { permissions } = useContext(CircumstancesContext)
  const { update, reserve, release, handOver, remove } = plansOf(projectId).operations
  // `useReservation` answers for a reservation by anyone, `useHolder` only for one by somebody
  // else. Together they tell three cases apart: no reservation, so reserving is enabled; a
  // reservation with a holder, so all three items are disabled; a reservation without a holder,
  // which is the person's own, so releasing and handing over are enabled.
  const isReserved = useReservation(plan) !== undefined
  const isOwn = useHolder(plan) === undefined && isReserved
  const { id, title } = plan
  // The menu does not wait for a change. The promise goes to `tellFailure` with a message that
  // names the plan by its title before the change.
  const tell = (change: Promise<unknown>) => void tellFailure(change, t('projectPlans.changeFailed', { title }))
  // The plan comes first: if its update fails, the session keeps its name too. `title` is still
  // the old one when it is compared with the session. If both are called “Receipts”, both become
  // “Bills”; a session called “My receipts” stays as it is, and so it does at later renames.
  const rename = async () => {
    const newTitle = await ask({
      title: t('projectPlans.rename'),
      initialValue: title,
      maxLength: MAX_TITLE_LENGTH,
    })
    // Null means that no title was given, and nothing is written.
    if (newTitle === null) return
    await update(id, { title: newTitle })
    // The session is renamed with its plan as long as both have the same name.
    if (session?.title === title) await sessionActions.rename(session.id, newTitle)
  }
  // Starting is hidden only for a finished plan and for one being worked on. It stays on offer
  // while somebody else holds the plan: when that start fails, `launchPlan` looks up the holder
  // and opens a dialog about them.
  const status = useProjectPlanStatus(plan, session)
  // One permission covers starting, refining and the three reservation items. Renaming and
  // removing each need another, and the information needs none.
  const mayLaunch = permissions.includes('project:launch')
  return (
    <>
      {mayLaunch && status !== 'finished' && status !== 'working' && (
        <DropdownMenuItem
          icon={Play}
          description={t('projectPlans.startDescription')}
          onSelect={() => void launchPlan(workbench, { projectId, plan })}
        >
          {t(plan.phase === 'refinar' ? 'projectPlans.start' : 'projectPlans.goOn')}
        </DropdownMenuItem>
      )}
      {mayLaunch && plan.phase === 'refinar' && (
        <DropdownMenuItem
          icon={MessagesSquare}
          onSelect={() => void launchPlan(workbench, { projectId, plan, isRefining: true })}
        >
          {t('projectPlans.refine')}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem icon={Info} onSelect={() => openDialog(PlanInformationDialog, { plan, session })}>
        {t('projectPlans.information')}
      </DropdownMenuItem>
      {permissions.includes('project:refine') && (
        <DropdownMenuItem asks icon={Pencil} onSelect={() => tell(rename())}>
          {t('projectPlans.rename')}
        </DropdownMenuItem>
      )}
      {mayLaunch && (
        <>
          <DropdownMenuItem
            icon={Lock}
            disabled={isReserved}
            description={t('projectPlans.reserveDescription')}
            onSelect={() => tell(reserve(id))}
          >
            {t('projectPlans.reserve')}
          </DropdownMenuItem>
          <DropdownMenuItem
            icon={LockOpen}
            disabled={!isOwn}
            description={t('projectPlans.releaseDescription')}
            onSelect={() => tell(release(id))}
          >
            {t('projectPlans.release')}
          </DropdownMenuItem>
          <DropdownMenuItem
            asks
            icon={HandHelping}
            disabled={!isOwn}
            description={t('projectPlans.handOverDescription')}
            onSelect={() => openDialog(HandOverDialog, { plan, onConfirm: (note: string) => handOver(id, note) })}
          >
            {t('projectPlans.handOver')}
          </DropdownMenuItem>
        </>
      )}
      {permissions.includes('project:archive') && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem
            danger
            icon={Trash2}
            onSelect={() => openDialog(RemovePlanDialog, { plan, onConfirm: () => tell(remove(id)) })}
          >
            {t('projectPlans.remove')}
          </DropdownMenuItem>
        </>
      )}
    </>
  )
}
