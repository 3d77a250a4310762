/*
 * Draws the heading of one group in the shelf, with its name, count and open state, and accepts
 * lines dragged onto it. A row with a category gets a sidebar line with a menu to rename, move or
 * delete it; another row gets a plain block. Changes to categories go through the actions, while
 * toggling and dropping are left to the parent. The only state kept here is whether a drag hovers
 * over the group.
 */
import type { ArtifactCategory } from '@loomdesk/ipc/areas/artifacts'
import type { ParseKeys } from 'i18next'
import { ArrowDown, ArrowUp, ChevronRight, Pencil, Trash2 } from 'lucide-react'
import { type DragEvent, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { cn, DropdownMenuItem, DropdownMenuSeparator, Icon, ListRow } from '../ui/index.ts'
import { SidebarLine } from '../ui/SidebarLine.tsx'
import type { ArtifactActions } from './artifactActions.ts'
import { type GroupRow, KEPT_GROUP, TEMPORARY_GROUP } from './shelf.ts'
import { isShelfDrag, readShelfDrag } from './shelfDrag.ts'

interface GroupLineProps {
  row: GroupRow
  isTabStop: boolean
  categories: readonly ArtifactCategory[]
  actions: ArtifactActions
  onToggle(): void
  /** Takes the line of that key into the group. */
  onDrop(key: string): void
}

/**
 * Groups listed here take their name from the texts and accept no drops. GroupLine uses the keys
 * for both purposes, so adding one also switches off dropping for it.
 */
const fixedNames: Readonly<Record<string, ParseKeys>> = {
  [TEMPORARY_GROUP]: 'documents.temporary',
  [KEPT_GROUP]: 'deliverables.kept',
}

/** The name of a group. What is dragged onto it belongs there. */
export function GroupLine({ row, isTabStop, categories, actions, onToggle, onDrop }: GroupLineProps) {
  const { t } = useTranslation()
  const [isOver, setOver] = useState(false)
  const { key, group, category, count, isOpen } = row
  const name = category?.name ?? t(fixedNames[group] ?? 'deliverables.ungrouped')
  // For a fixed group this is false, and spreading false adds no props, so the browser offers no
  // drop there.
  const dropping = !(group in fixedNames) && {
    onDragOver(event: DragEvent) {
      if (!isShelfDrag(event)) return
      // Browsers refuse a drop unless dragover is cancelled. Drags that do not come from the shelf
      // return before this and keep their usual handling.
      event.preventDefault()
      event.stopPropagation()
      setOver(true)
    },
    onDragLeave: () => setOver(false),
    onDrop(event: DragEvent) {
      // No dragleave follows a drop, so the highlight has to be cleared here, and before the check
      // that may return early.
      setOver(false)
      if (!isShelfDrag(event)) return
      event.preventDefault()
      event.stopPropagation()
      // Inside this method the name still means the prop, since a method in an object literal does
      // not bind its own name.
      onDrop(readShelfDrag(event))
    },
  }
  const heading = (
    <ListRow aria-expanded={isOpen} onClick={onToggle} className="gap-1.5 text-secondary text-muted">
      <Icon icon={ChevronRight} size="xs" className={cn('text-subtle transition-transform', isOpen && 'rotate-90')} />
      <span className="truncate font-medium">{name}</span>
      <span className="text-subtle tabular-nums">{count}</span>
    </ListRow>
  )
  if (!category) {
    return (
      <div data-row={key} className={cn('mx-2 mt-1', isOver && 'rounded-control bg-accent/15')} {...dropping}>
        {heading}
      </div>
    )
  }
  // The search is by identity, so row.category must be the very object held in categories. With a
  // copy, place would be -1 and moveTo would cut out the last id instead.
  const place = categories.indexOf(category)
  // The target counts in the list without the moved id. With a, b, c and a at place 0, moveTo(1)
  // first leaves b, c and then gives b, a, c. The full order is sent, and the menu disables the
  // moves that would leave the list.
  const moveTo = (target: number) => {
    const ids = categories.map(({ id }) => id)
    void actions.orderCategories(ids.toSpliced(place, 1).toSpliced(target, 0, category.id))
  }
  return (
    <SidebarLine
      rowKey={key}
      isTabStop={isTabStop}
      name={name}
      describe={() => ''}
      className={cn('mx-2 mt-1', isOver && 'rounded-control bg-accent/15')}
      menu={
        <>
          <DropdownMenuItem asks icon={Pencil} onSelect={() => void actions.renameCategory(category)}>
            {t('documents.renameItem')}
          </DropdownMenuItem>
          <DropdownMenuItem icon={ArrowUp} disabled={place === 0} onSelect={() => moveTo(place - 1)}>
            {t('artifacts.moveUp')}
          </DropdownMenuItem>
          <DropdownMenuItem
            icon={ArrowDown}
            disabled={place === categories.length - 1}
            onSelect={() => moveTo(place + 1)}
          >
            {t('artifacts.moveDown')}
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem
            danger
            icon={Trash2}
            description={t('artifacts.deleteGroupHint')}
            onSelect={() => void actions.deleteCategory(category)}
          >
            {t('artifacts.deleteGroup')}
          </DropdownMenuItem>
        </>
      }
      {...dropping}
    >
      {heading}
    </SidebarLine>
  )
}
