/*
 * Draws a task as a line with checkbox, title, due date and status, and below it the fields for
 * editing while it is open. Whether it is open is read from the checklist's editor, which holds
 * one edit at a time, so opening a task is a matter of that shared store and not of the row.
 * Changes of status go through the same editor. The outer component deals with dragging and the
 * keyboard, and the inner `TaskLine` with what the line shows.
 */
import { useDndContext } from '@dnd-kit/core'
import { useSortable } from '@dnd-kit/sortable'
import type { ChecklistItem, ChecklistStatus } from '@loomdesk/ipc/areas/checklist'
import { CHECKLIST_STATUSES } from '@loomdesk/ipc/constants/checklist'
import { memo, useId, useRef, type KeyboardEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { SortingHandle } from '../sorting/index.ts'
import { Checkbox, cn } from '../ui/index.ts'
import type { Checklist } from './checklist.ts'
import { sideOf, type DropPlace } from './dropPlaces.ts'
import { editorOf } from './taskEditor.ts'
import { TaskFields } from './TaskFields.tsx'

interface ChecklistTaskProps {
  checklist: Checklist
  item: ChecklistItem
}

/** One line, which opens what else there is to know of the task, to be changed where it stands. */
export const ChecklistTask = memo(function ChecklistTask({ checklist, item }: ChecklistTaskProps) {
  const canWrite = useCanWrite()
  const editor = editorOf(checklist)
  // Compares ids and not objects, so the row stays open when the task arrives as a new object with
  // the same id.
  const isOpen = useStore(editor, (edit) => edit?.base.id === item.id)
  // The panel reads `kind` and `itemId` from this data when the drag ends, to know which task has
  // moved.
  const sortable = useSortable({
    id: item.id,
    data: { kind: 'task', itemId: item.id } satisfies DropPlace,
    disabled: !canWrite,
  })
  // Reading the drag context redraws this row as a drag goes on, in spite of `memo`. The first
  // collision tells on which side of the row the marker line belongs; the panel works out the
  // target from the first collision too.
  const { collisions } = useDndContext()
  const { isDragging, isOver, transform } = sortable
  // Held here and not in `TaskLine`, because Escape in the fields has to bring the focus back to
  // the title.
  const title = useRef<HTMLButtonElement>(null)
  const fieldsId = useId()
  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    // Keeps Escape from reaching handlers further out, which could close more than this task.
    event.stopPropagation()
    // Closing removes the fields from the page, and the focus would be lost with them. It moves to
    // the title first.
    title.current?.focus()
    void editor.close()
  }
  // Only the vertical part of the drag is applied, so a row does not move sideways. The fields
  // exist only while the task is open, which is why the title names them in `aria-controls` only
  // then.
  return (
    <li
      ref={sortable.setNodeRef}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined }}
      className={cn(
        'group/row relative rounded-control',
        isOpen && 'my-1 bg-fg/4',
        isDragging && 'z-10 opacity-45',
        // Where the moved task will stand.
        isOver && !isDragging && 'before:absolute before:inset-x-2 before:h-0.5 before:bg-accent',
        sideOf(collisions?.[0]) === 'after' ? 'before:-bottom-px' : 'before:-top-px',
      )}
    >
      <div className="flex items-start transition-colors hover:bg-fg/4">
        {canWrite && (
          <SortingHandle
            name={item.title}
            sortable={sortable}
            className="pointer-coarse:order-last pointer-coarse:w-8"
          />
        )}
        <TaskLine checklist={checklist} item={item} isOpen={isOpen} fieldsId={fieldsId} titleRef={title} />
      </div>
      {isOpen && (
        // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- Escape leaves its fields
        <div id={fieldsId} data-global-shortcuts-disabled onKeyDown={closeByKey}>
          <TaskFields checklist={checklist} />
        </div>
      )}
    </li>
  )
})

interface TaskLineProps extends ChecklistTaskProps {
  isOpen: boolean
  fieldsId: string
  titleRef: React.Ref<HTMLButtonElement>
}

/**
 * Its props stay the same while something is dragged, so `memo` spares the line, with its list of
 * statuses, the redraws that the drag causes in the row around it.
 */
const TaskLine = memo(function TaskLine({ checklist, item, isOpen, fieldsId, titleRef }: TaskLineProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  const editor = editorOf(checklist)
  const { title, status, dueDate } = item
  // Serves both the checkbox and the select. Clearing the checkbox does not restore an earlier
  // status: a task in `review` that is ticked and then cleared is `in_progress`.
  const setStatus = (next: ChecklistStatus) => void tellFailure(editor.setStatus(item, next), t('checklists.failed'))
  // The title is cut short only while the task is closed. The due date is left out for tasks that
  // are done or discarded, where it no longer matters.
  return (
    <>
      <span className="flex h-control items-center px-1.5 pointer-coarse:px-3">
        <Checkbox
          aria-label={t('checklists.tickOff', { task: title })}
          disabled={!canWrite}
          checked={status === 'done'}
          onCheckedChange={(isDone) => setStatus(isDone ? 'done' : 'in_progress')}
        />
      </span>
      <button
        type="button"
        ref={titleRef}
        aria-expanded={isOpen}
        aria-controls={isOpen ? fieldsId : undefined}
        onClick={() => void editor.toggle(item)}
        className={cn(
          'focus-ring min-h-control min-w-0 flex-1 cursor-default rounded-control py-1 text-left',
          status === 'done' && 'text-muted',
          status === 'discarded' && 'text-subtle line-through',
        )}
      >
        <span
          className={cn(
            'block wrap-anywhere',
            !isOpen && 'truncate pointer-coarse:line-clamp-2 pointer-coarse:whitespace-normal',
          )}
        >
          {title}
        </span>
      </button>
      {dueDate && status !== 'done' && status !== 'discarded' && (
        <span
          title={t('checklists.due', { date: formatRowDate(dueDate) })}
          className="flex h-control shrink-0 items-center px-1 text-secondary text-muted tabular-nums"
        >
          {formatRowDate(dueDate)}
        </span>
      )}
      <select
        aria-label={t('checklists.statusOf', { task: title })}
        disabled={!canWrite}
        value={status}
        onChange={(event) => setStatus(event.target.value as ChecklistStatus)}
        className={cn(
          'focus-ring field-sizing-content h-control shrink-0 cursor-default appearance-none rounded-control px-1.5 text-right text-secondary transition-opacity hover:bg-fg/8',
          statusLooks[status],
        )}
      >
        {CHECKLIST_STATUSES.map((value) => (
          <option key={value} value={value} className="bg-raised text-fg">
            {t(`checklists.status.${value}`)}
          </option>
        ))}
      </select>
    </>
  )
})

// What the line shows anyway is said only to who is about to change it.
const quiet = 'text-muted opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 pointer-coarse:hidden'

/** Only what is stuck or waits for a person catches the eye. */
const statusLooks: Record<ChecklistStatus, string> = {
  new: quiet,
  analysis: 'text-muted',
  in_progress: 'text-muted',
  review: 'text-warning',
  done: quiet,
  blocked: 'text-error',
  discarded: quiet,
}

/** A day like "2026-11-20" in little room: "20-11-26". */
function formatRowDate(date: string): string {
  // Works on the text and not on a `Date`, which would read such a day as midnight UTC and show
  // the day before in time zones west of it. The input must be a day alone, as a time after it
  // would end up in `day`.
  const [year = '', month, day] = date.split('-')
  // `slice(-2)` keeps the last two digits of the year, so 2026 becomes 26. A missing part is
  // joined as empty text: "2026-11" would give "-11-26".
  return [day, month, year.slice(-2)].join('-')
}
