import type { useSortable } from '@dnd-kit/sortable'
import { GripVertical } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { cn, Icon } from '../ui/index.ts'

interface SortingHandleProps {
  name: string
  sortable: ReturnType<typeof useSortable>
  className?: string
}

/** What a row is moved by. It is quiet until the row, a `group/row`, has the pointer or the focus. */
export function SortingHandle({ name, sortable, className }: SortingHandleProps) {
  const { t } = useTranslation()
  return (
    <button
      type="button"
      ref={sortable.setActivatorNodeRef}
      aria-label={t('sorting.move', { name })}
      aria-describedby={sortable.attributes['aria-describedby']}
      // While it is moved, Escape puts it back and closes nothing.
      data-global-shortcuts-disabled={sortable.isDragging || undefined}
      {...sortable.listeners}
      className={cn(
        'focus-ring touch-target flex h-control w-4 shrink-0 cursor-grab touch-none items-center justify-center rounded-control text-subtle',
        'opacity-0 transition-opacity group-hover/row:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
        className,
      )}
    >
      <Icon icon={GripVertical} size="sm" />
    </button>
  )
}
