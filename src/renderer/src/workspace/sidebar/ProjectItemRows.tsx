/*
 * Draws the rows that stand beneath a project in the sidebar: its plans, its checklists, and a
 * line for contents that could not be read. Plans and checklists share one pattern, an editable
 * title inside a SidebarLine with a menu, a small note at the end and a description. Opening and
 * renaming go out through the project actions together with the project id, since the rows do not
 * hold the project itself. The failure row is a plain list row whose click asks for another
 * reading.
 */
import type { ChecklistSummary } from '@loomdesk/ipc/areas/checklist'
import type { ProjectFailure, ProjectPlan } from '@loomdesk/ipc/areas/project'
import { CircleCheck, ListChecks, Lock, Pencil, RotateCw, SquareCheckBig } from 'lucide-react'
import { memo } from 'react'
import { PlanMenuItems } from '../../components/projectPlans/PlanMenu.tsx'
import { usePlanSession } from '../../components/projectPlans/planStatus.ts'
import { useHolder } from '../../components/projects/index.ts'
import { DropdownMenuItem, EditableTitle, Icon, ListRow, StatusMark } from '../../components/ui/index.ts'
import { formatEnd } from '../../i18n/format.ts'
import { useTranslation } from '../../i18n/index.ts'
import { SidebarLine } from './SidebarLine.tsx'
import type { ProjectActions } from './useProjectActions.ts'

interface ItemRowProps {
  rowKey: string
  projectId: string
  isSelected: boolean
  isTabStop: boolean
  actions: ProjectActions
}

/**
 * The left indent matches that of FailureRow, so all rows under a project line up. The right
 * padding widens while the line is hovered, has visible focus or has something open, which
 * shortens the title to leave room at the end.
 */
const titleLook =
  'pl-14 pointer-coarse:pr-11 group-hover/line:pr-7 group-has-focus-visible/line:pr-7 group-has-data-[state=open]/line:pr-7'

interface PlanRowProps extends ItemRowProps {
  plan: ProjectPlan
}

/**
 * Uses the default shallow comparison, so a redraw is skipped only if the plan and the actions
 * keep their identity between renders.
 */
export const PlanRow = memo(function PlanRow(props: PlanRowProps) {
  const { rowKey, projectId, plan, isSelected, isTabStop, actions } = props
  const { t } = useTranslation()
  const holder = useHolder(plan)
  // Stays empty when nobody holds the plan, and the description then falls back to the phase. A
  // holder without a name gets the general word for somebody. The same text labels the lock.
  const heldNote =
    holder && t('project.heldBy', { name: holder.name ?? t('project.somebody'), time: formatEnd(holder.until) })
  return (
    <SidebarLine
      rowKey={rowKey}
      isTabStop={isTabStop}
      describe={() => heldNote ?? t(`project.planPhase.${plan.phase}`)}
      name={plan.title}
      menu={<PlanRowMenu {...{ projectId, plan }} />}
      className="mx-2"
    >
      <EditableTitle
        title={plan.title}
        label={t('project.plan')}
        aria-current={isSelected && 'page'}
        adornment={<Icon icon={plan.phase === 'terminado' ? CircleCheck : ListChecks} className="text-subtle" />}
        note={
          heldNote && <StatusMark tone="neutral" icon={Lock} label={heldNote} className="group-hover/line:hidden" />
        }
        onActivate={() => actions.openPlan(projectId, plan)}
        onRename={(title) => actions.renamePlan(projectId, plan, title)}
        className={titleLook}
      />
    </SidebarLine>
  )
})

/**
 * A component of its own because the lookup is a hook. It runs where the menu content is mounted,
 * not with every render of PlanRow.
 */
function PlanRowMenu({ projectId, plan }: Pick<PlanRowProps, 'plan' | 'projectId'>) {
  // Its conversation may stand in a section of the person's own.
  const session = usePlanSession(plan.id)
  return <PlanMenuItems {...{ projectId, plan, session }} />
}

interface ChecklistRowProps extends ItemRowProps {
  checklist: ChecklistSummary
}

export const ChecklistRow = memo(function ChecklistRow(props: ChecklistRowProps) {
  const { rowKey, projectId, checklist, isSelected, isTabStop, actions } = props
  const { t } = useTranslation()
  // The counts give a note such as 2/5. A checklist without entries shows none, and the comparison
  // with zero matters: a bare totalCount would make React print the 0.
  const { title, doneCount, totalCount } = checklist
  return (
    <SidebarLine
      rowKey={rowKey}
      isTabStop={isTabStop}
      describe={() => ''}
      name={title}
      menu={
        <DropdownMenuItem asks icon={Pencil} onSelect={() => actions.askChecklistTitle(projectId, checklist)}>
          {t('project.rename')}
        </DropdownMenuItem>
      }
      className="mx-2"
    >
      <EditableTitle
        title={title}
        label={t('project.checklist')}
        aria-current={isSelected && 'page'}
        adornment={<Icon icon={SquareCheckBig} className="text-subtle" />}
        note={
          totalCount > 0 && (
            <span className="text-secondary text-subtle tabular-nums group-hover/line:hidden">
              {doneCount}/{totalCount}
            </span>
          )
        }
        onActivate={() => actions.openChecklist(projectId, checklist)}
        onRename={(name) => actions.renameChecklist(projectId, checklist, name)}
        className={titleLook}
      />
    </SidebarLine>
  )
})

interface FailureRowProps extends ItemRowProps {
  error: ProjectFailure
}

/** Stands for what could not be read of a project. */
export function FailureRow({ rowKey, projectId, isTabStop, error, actions }: FailureRowProps) {
  const { t } = useTranslation()
  // The failure code is part of the translation key, so every ProjectFailure needs its own text
  // under project.error. The reason appears as the tooltip, while the row itself shows a general
  // message.
  const reason = t(`project.error.${error}`)
  return (
    <div data-row={rowKey} className="mx-2">
      <ListRow
        tabIndex={isTabStop ? 0 : -1}
        title={reason}
        onClick={() => actions.reread(projectId)}
        className="pl-14 text-muted"
      >
        <Icon icon={RotateCw} />
        <span className="truncate">{t('project.contentsFailed')}</span>
      </ListRow>
    </div>
  )
}
