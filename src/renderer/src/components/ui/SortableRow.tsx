/*
 * Makes a list item that can be dropped on another one or moved with the arrow keys on its handle.
 * Both ways end in `move`, which hands the caller the whole list of ids in its new order. The row
 * keeps no order itself, so it moves only once the caller passes the new `ids` back.
 */
import { GripVertical } from 'lucide-react'
import type { DragEvent, KeyboardEvent, ReactNode } from 'react'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'

interface SortableRowProps {
  id: string
  /** The ids of the whole list, in its order. */
  ids: readonly string[]
  /** Names the handle, which moves the row with the arrow keys, too. */
  handleLabel: string
  onReorder(ids: string[]): void
  className?: string
  children: ReactNode
}

/** A row of a list whose order people choose. */
export function SortableRow({ id, ids, handleLabel, onReorder, className, children }: SortableRowProps) {
  const index = ids.indexOf(id)
  const move = (moved: string, destination: number) => {
    const source = ids.indexOf(moved)
    // Dropped text that is no id of this list ends here, as does an arrow key at either end.
    if (source === -1 || source === destination || destination < 0 || destination >= ids.length) return
    // `toSpliced` copies, so `ids` stays as it was. The destination counts in the list without the
    // moved row.
    onReorder(ids.toSpliced(source, 1).toSpliced(destination, 0, moved))
  }
  const drop = (event: DragEvent<HTMLLIElement>) => {
    event.preventDefault()
    const moved = event.dataTransfer.getData('text/plain')
    const { top, height } = event.currentTarget.getBoundingClientRect()
    const insertion = event.clientY > top + height / 2 ? index + 1 : index
    // Taking the row out shifts those after it by one. In a, b, c, dropping a on the lower half of
    // b gives insertion 2, less one is 1: b, a, c.
    move(moved, ids.indexOf(moved) < insertion ? insertion - 1 : insertion)
  }
  const moveByKey = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    move(id, event.key === 'ArrowUp' ? index - 1 : index + 1)
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its first button moves it by keyboard
    <li
      draggable
      onDragStart={(event) => event.dataTransfer.setData('text/plain', id)}
      onDragOver={(event) => event.preventDefault()}
      onDrop={drop}
      className={cn('flex items-center gap-1 not-first:border-t not-first:border-border', className)}
    >
      {ids.length > 1 && (
        <button
          type="button"
          aria-label={handleLabel}
          onKeyDown={moveByKey}
          className="focus-ring flex size-control shrink-0 cursor-grab items-center justify-center rounded-control text-subtle"
        >
          <Icon icon={GripVertical} size="sm" />
        </button>
      )}
      {children}
    </li>
  )
}
