import { useSortable } from '@dnd-kit/sortable'
import type { PlanItem, PlanStatus } from '@loomdesk/ipc/areas/plan'
import type { PlanAssignment } from '@loomdesk/ipc/areas/ultra'
import { Bug, Dot, Ellipsis, Flag } from 'lucide-react'
import { useEffect, useState, type MouseEventHandler } from 'react'
import { isOpen as isUndone } from '../../../../shared/plans/planGraph.ts'
import { withoutReason } from '../../../../shared/plans/withoutReason.ts'
import { useTranslation } from '../../i18n/index.ts'
import {
  cn,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuTrigger,
  Icon,
  IconButton,
  isTouch,
  StatusMark,
  TaskStatusIcon,
} from '../ui/index.ts'
import { SortingHandle } from '../sorting/index.ts'
import type { PlanRow } from './planRows.ts'
import { TaskFacts } from './TaskFacts.tsx'
import { TaskMenu } from './TaskMenu.tsx'
import { TaskCost, TaskWork } from './TaskWork.tsx'

/** What can be done with the tasks of a list. It stays the same for as long as the list is shown. */
export interface TaskActions {
  /** The session that works on the plan, if there is one. */
  workerId: string | undefined
  /** The project's, where no session works on the plan. */
  folder: string | undefined
  toggle(id: string): void
  setStatus(id: string, status: PlanStatus): void
  drop(item: PlanItem): void
  setAgent(id: string, agent: string | null): void
  openDetails(item: PlanItem): void
  openDependencies(item: PlanItem): void
  /** Gives it to the agent as a message. */
  send(item: PlanItem): void
}

/** What a line shows. */
export interface PlanLine extends PlanRow {
  isOpen: boolean
  /** The titles of what it waits for. */
  blockedBy: string | undefined
  /** Where several agents share the plan, and one of them has begun with this. */
  assignment: PlanAssignment | undefined
  /** The task has come while the person was looking. */
  isNew: boolean
  /** The person has just added it. */
  isAdded: boolean
}

/** One line, which opens what else there is to know of the task. */
export function PlanTask({ line, actions }: { line: PlanLine; actions: TaskActions }) {
  const { item, depth, level, children, childrenDone, isOpen, blockedBy, assignment, isNew, isAdded } = line
  const { t } = useTranslation()
  const { id, title, status, agent } = item
  const sortable = useSortable({ id, data: { level } })
  const { isDragging, isOver, transform, listeners } = sortable
  // A long plan has hundreds of lines, and most are never touched.
  const [hasControls, setHasControls] = useState(isTouch)
  const [isMenuOpen, setMenuOpen] = useState(false)
  const showControls = () => setHasControls(true)
  const { node } = sortable
  useEffect(() => {
    if (isAdded) node.current?.scrollIntoView({ block: 'nearest' })
  }, [isAdded, node])
  const indent = { paddingLeft: 20 + depth * 16 }
  return (
    <li
      ref={sortable.setNodeRef}
      data-task={id}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined }}
      className={cn(
        // What is out of sight costs nothing, however long the plan is.
        'group/row relative [contain-intrinsic-size:auto_var(--ad-control)] [content-visibility:auto]',
        isDragging && 'z-10 [content-visibility:visible] rounded-block bg-raised shadow-float',
        // Where the moved task will stand.
        isOver && !isDragging && 'before:absolute before:inset-x-2 before:z-10 before:h-0.5 before:bg-accent',
        sortable.activeIndex < sortable.index ? 'before:bottom-0' : 'before:top-0',
      )}
    >
      <div
        className="flex items-start pr-1 transition-colors hover:bg-fg/4 has-data-[state=open]:bg-fg/4"
        onFocus={showControls}
        onPointerEnter={showControls}
        onContextMenu={(event) => {
          event.preventDefault()
          setMenuOpen(true)
        }}
      >
        <div className="relative flex min-h-control min-w-0 flex-1 items-start gap-2" style={indent}>
          <span className="relative z-1 flex h-control items-center">
            <TaskMark item={item} />
          </span>
          {/* Takes clicks on the whole line. */}
          <button
            type="button"
            aria-expanded={isOpen}
            onClick={() => actions.toggle(id)}
            onMouseDown={listeners?.onMouseDown as MouseEventHandler | undefined}
            className={cn(
              'focus-ring min-w-0 flex-1 cursor-default self-center py-1 text-left -outline-offset-2 after:absolute after:inset-0',
              isOpen ? 'wrap-anywhere' : 'truncate',
              status === 'done' && 'text-muted',
            )}
          >
            {title}
            {isNew && <Icon icon={Dot} label={t('planPanel.new')} className="-my-1 inline scale-150 text-accent" />}
          </button>
          {children > 0 && (
            <span className="flex h-control items-center text-secondary text-subtle tabular-nums">
              {childrenDone}/{children}
            </span>
          )}
          {assignment && actions.workerId !== undefined && (
            <TaskCost sessionId={actions.workerId} assignment={assignment} item={item} />
          )}
          {agent && status !== 'done' && !assignment && (
            <span className="h-control max-w-28 truncate text-secondary leading-(--ad-control) text-subtle">
              {agent}
            </span>
          )}
        </div>
        <span className="flex h-control w-control-sm shrink-0 items-center">
          {hasControls && (
            <DropdownMenu open={isMenuOpen} onOpenChange={setMenuOpen}>
              <DropdownMenuTrigger asChild>
                <IconButton icon={Ellipsis} size="sm" label={t('planPanel.menu')} className={quietControl} />
              </DropdownMenuTrigger>
              <DropdownMenuContent align="end">
                <TaskMenu item={item} actions={actions} />
              </DropdownMenuContent>
            </DropdownMenu>
          )}
        </span>
      </div>
      {assignment && actions.workerId !== undefined && isUndone(item) && (
        <div style={indent}>
          <div className="pl-5.5">
            <TaskWork sessionId={actions.workerId} assignment={assignment} isOpen={isOpen} />
          </div>
        </div>
      )}
      {hasControls && (
        <SortingHandle name={title} sortable={sortable} className="absolute! top-0 left-0.5 -outline-offset-2" />
      )}
      {isOpen && (
        // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the title does the same
        <div style={indent} onClick={() => getSelection()?.isCollapsed !== false && actions.toggle(id)}>
          <TaskFacts
            item={item}
            note={assignment ? withoutReason(item, assignment) : item.note}
            blockedBy={blockedBy}
            onEdit={actions.openDetails}
          />
        </div>
      )}
    </li>
  )
}

const quietControl =
  '-outline-offset-2 opacity-0 transition-opacity group-hover/row:opacity-100 focus-visible:opacity-100 aria-expanded:opacity-100 pointer-coarse:opacity-100'

function TaskMark({ item: { type, status } }: { item: PlanItem }) {
  const { t } = useTranslation()
  if (type !== 'bug') return <TaskStatusIcon status={status} />
  return <StatusMark tone={status === 'done' ? 'success' : 'warning'} icon={Bug} label={t(`plan.status.${status}`)} />
}

/** A milestone, as a heading between the tasks. */
export function PlanMilestone({ item, depth }: Pick<PlanRow, 'item' | 'depth'>) {
  return (
    <li
      className="flex min-h-control items-center gap-2 pt-2 pr-3 text-secondary font-medium text-muted"
      style={{ paddingLeft: 20 + depth * 16 }}
    >
      <Icon icon={Flag} size="sm" />
      <span className="min-w-0 truncate">{item.title}</span>
      <span className="h-px min-w-4 flex-1 bg-border" />
    </li>
  )
}
