/*
 * Draws one group of a checklist: a heading that folds it, its tasks, and the ways to add a task
 * or change the group. Drag and drop meets it twice, as a zone that covers the whole section and
 * as a sortable heading, and both describe themselves through their data to whoever handles the
 * drop. Which group is taking a new task is kept in the checklist's shared `newTask` store, while
 * folding and the open dialog are local state and start afresh when the component is mounted
 * again.
 */
import { useDroppable } from '@dnd-kit/core'
import { useSortable } from '@dnd-kit/sortable'
import { ChevronRight, Ellipsis, Pencil, Plus, Trash2 } from 'lucide-react'
import { useId, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { SortingHandle } from '../sorting/index.ts'
import {
  cn,
  ConfirmModal,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  Icon,
  IconButton,
} from '../ui/index.ts'
import type { Checklist } from './checklist.ts'
import { ChecklistTask } from './ChecklistTask.tsx'
import { dropZoneOf, type DropPlace } from './dropPlaces.ts'
import { NameDialog } from './NameDialog.tsx'
import { QuickAdd } from './QuickAdd.tsx'
import { countTasks, type TaskGroup } from './taskOrder.ts'

interface ChecklistGroupProps {
  checklist: Checklist
  group: TaskGroup
  /** The only group of the checklist needs no name. */
  isOnly: boolean
}

export function ChecklistGroup({ checklist, group: { category, items }, isOnly }: ChecklistGroupProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  // Also the stem of the add button's id, which `QuickAdd` gets as `openerId`. Two buttons carry
  // that id, but one needs `isOnly` and the other its opposite, so they are not in the page
  // together.
  const listId = useId()
  const [isFolded, setFolded] = useState(false)
  // Tasks without a category have the group `null`, not `undefined`. The next line depends on
  // that: with no new task, `task?.categoryId` is `undefined`, which is not equal to `null`, so
  // the ungrouped tasks do not appear to be adding one.
  const categoryId = category?.id ?? null
  const isAdding = useStore(checklist.newTask, (task) => task?.categoryId === categoryId)
  const name = category?.title ?? t('checklists.ungrouped')
  const { done, total } = countTasks(items)

  // A folded group counts as empty because its rows are not in the page, so there is no task in it
  // to drop beside.
  const place: DropPlace = { kind: 'group', categoryId, isEmpty: items.length === 0 || isFolded }
  // The zone needs an id of its own, since the sortable heading below already uses the bare
  // category id in the same drag context.
  const zone = useDroppable({ id: dropZoneOf(categoryId), data: place })
  // The ungrouped heading gets a placeholder id and is disabled, so it can neither be dragged nor
  // take the place of a category. The same goes for every heading when the person may not write.
  const sortable = useSortable({
    id: categoryId ?? 'none',
    data: { kind: 'category', categoryId },
    disabled: category === null || !canWrite,
  })
  // The marker line follows the direction of the move. A heading dragged from index 1 over one at
  // index 4 draws it at the bottom (1 < 4), and one dragged upwards draws it at the top, which is
  // the side where the category lands.
  const { isDragging, isOver, transform } = sortable
  const toggleNewTask = () => {
    // The store holds a single new task, so opening one here takes it away from the group that had
    // it, and begins with an empty title.
    checklist.newTask.set(isAdding ? undefined : { categoryId, title: '', takesFocus: true })
    // The field for the new task is inside the part that folding removes, so a folded group has to
    // open for it to be seen.
    setFolded(false)
  }

  // The zone's ref is on the section and the sortable's on the heading row, so tasks can be
  // dropped anywhere in the group while only the heading moves when dragged. An only group shows
  // no heading, and thus no handle or menu; its add button stands below the tasks and makes the
  // note about an empty group needless for those who can write.
  return (
    <section
      ref={zone.setNodeRef}
      aria-label={name}
      className={cn(
        'relative pt-3 pr-2 pl-1',
        zone.isOver && 'bg-accent/6',
        isDragging && 'opacity-45',
        // Where the moved group will stand.
        isOver && !isDragging && 'before:absolute before:inset-x-4 before:h-0.5 before:bg-accent',
        sortable.activeIndex < sortable.index ? 'before:bottom-0' : 'before:top-1',
      )}
    >
      <div
        ref={sortable.setNodeRef}
        style={{ transform: transform ? `translateY(${transform.y}px)` : undefined }}
        className="group/row flex items-center"
      >
        {!isOnly && (
          <>
            {category && canWrite && (
              <SortingHandle name={name} sortable={sortable} className="pointer-coarse:order-last pointer-coarse:w-8" />
            )}
            <button
              type="button"
              aria-expanded={!isFolded}
              aria-controls={listId}
              onClick={() => setFolded(!isFolded)}
              className={cn(
                'focus-ring flex min-h-control min-w-0 flex-1 cursor-default items-center gap-1.5 rounded-control text-left font-medium',
                !category && 'ml-4 text-muted pointer-coarse:ml-0',
              )}
            >
              <Icon
                icon={ChevronRight}
                size="sm"
                className={cn('text-subtle transition-transform', !isFolded && 'rotate-90')}
              />
              <span className="truncate">{name}</span>
              {total > 0 && (
                <span className="text-secondary font-normal text-subtle tabular-nums">
                  {done}/{total}
                </span>
              )}
            </button>
            {canWrite && (
              <IconButton
                icon={Plus}
                size="sm"
                label={t('checklists.newTaskIn', { group: name })}
                id={`${listId}-add`}
                aria-expanded={isAdding}
                onClick={toggleNewTask}
              />
            )}
            {category && canWrite && <GroupMenu checklist={checklist} categoryId={category.id} name={name} />}
          </>
        )}
      </div>
      {!isFolded && (
        <div id={listId}>
          <ul>
            {items.map((item) => (
              <ChecklistTask key={item.id} checklist={checklist} item={item} />
            ))}
          </ul>
          {items.length === 0 && !isAdding && !(isOnly && canWrite) && (
            <p className="flex min-h-control items-center pl-10 text-secondary text-subtle pointer-coarse:pl-6">
              {t('checklists.empty')}
            </p>
          )}
          {isAdding && canWrite && <QuickAdd checklist={checklist} groupName={name} openerId={`${listId}-add`} />}
          {isOnly && !isAdding && canWrite && (
            <button
              type="button"
              id={`${listId}-add`}
              aria-expanded={false}
              onClick={toggleNewTask}
              className="focus-ring ml-4 flex min-h-control cursor-default items-center gap-1.5 rounded-control px-1.5 text-muted transition-colors hover:text-fg pointer-coarse:ml-0 pointer-coarse:gap-3 pointer-coarse:px-3"
            >
              <Icon icon={Plus} />
              {t('checklists.newTask')}
            </button>
          )}
        </div>
      )}
    </section>
  )
}

function GroupMenu({ checklist, categoryId, name }: { checklist: Checklist; categoryId: string; name: string }) {
  const { t } = useTranslation()
  // One value for both dialogs, so they cannot be open together.
  const [dialog, setDialog] = useState<'rename' | 'delete'>()
  const close = () => setDialog(undefined)
  // `NameDialog` is mounted only while renaming, so each opening begins with the current name.
  // `ConfirmModal` stays mounted and is steered by `open`; whatever change it reports closes it,
  // as only the menu opens it.
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon={Ellipsis} size="sm" label={t('checklists.groupMenu', { group: name })} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem asks icon={Pencil} onSelect={() => setDialog('rename')}>
            {t('checklists.renameGroup')}
          </DropdownMenuItem>
          <DropdownMenuItem icon={Trash2} danger onSelect={() => setDialog('delete')}>
            {t('checklists.deleteGroup')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {dialog === 'rename' && (
        <NameDialog
          title={t('checklists.renameGroup')}
          label={t('checklists.groupName')}
          initial={name}
          action={t('checklists.rename')}
          onSave={(title) => checklist.renameCategory(categoryId, title)}
          onClose={close}
        />
      )}
      <ConfirmModal
        open={dialog === 'delete'}
        onOpenChange={close}
        title={t('checklists.deleteGroupTitle', { group: name })}
        description={t('checklists.deleteGroupText')}
        confirmLabel={t('checklists.deleteGroup')}
        cancelLabel={t('common.cancel')}
        destructive
        onConfirm={() => void tellFailure(checklist.hideCategory(categoryId), t('checklists.failed'))}
      />
    </>
  )
}
