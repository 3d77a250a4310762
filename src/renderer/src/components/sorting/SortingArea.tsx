import {
  DndContext,
  KeyboardSensor,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
  type Active,
  type DndContextProps,
  type DroppableContainer,
  type KeyboardCoordinateGetter,
  type Over,
} from '@dnd-kit/core'
import { SortableContext } from '@dnd-kit/sortable'
import { useMemo } from 'react'
import { useTranslation } from '../../i18n/index.ts'

export type IsPlace = (moved: Active | null, container: DroppableContainer) => boolean

interface SortingAreaProps extends Omit<DndContextProps, 'sensors' | 'accessibility'> {
  /** The ids of everything that can be moved. */
  ids: readonly string[]
  nameOf(id: string): string
  /** Whether the arrow keys stop there on their way. */
  isPlace: IsPlace
}

/** Lets people move what is inside: by mouse, by a finger on its handle, or from there with the arrow keys. */
export function SortingArea({ ids, nameOf, isPlace, children, ...context }: SortingAreaProps) {
  const { t } = useTranslation()
  // With other options, every row is drawn again.
  const byKeys = useMemo(() => ({ coordinateGetter: stepBetween(isPlace) }), [isPlace])
  const sensors = useSensors(
    useSensor(MouseSensor, afterSomePixels),
    useSensor(TouchSensor),
    useSensor(KeyboardSensor, byKeys),
  )
  // Everything that can be moved is drawn again with another list.
  const idText = ids.join('\n')
  const items = useMemo(() => idText.split('\n'), [idText])
  const name = ({ id }: Active | Over) => nameOf(String(id))
  const accessibility = {
    screenReaderInstructions: { draggable: t('sorting.instructions') },
    announcements: {
      onDragStart: ({ active }: { active: Active }) => t('sorting.begun', { name: name(active) }),
      onDragOver: ({ active, over }: { active: Active; over: Over | null }) =>
        over ? t('sorting.over', { name: name(active), other: name(over) }) : undefined,
      onDragEnd: ({ active }: { active: Active }) => t('sorting.ended', { name: name(active) }),
      onDragCancel: ({ active }: { active: Active }) => t('sorting.cancelled', { name: name(active) }),
    },
  }
  return (
    <DndContext sensors={sensors} accessibility={accessibility} {...context}>
      <SortableContext items={items} strategy={stayInPlace}>
        {children}
      </SortableContext>
    </DndContext>
  )
}

const afterSomePixels = { activationConstraint: { distance: 6 } }

/** A line shows where it will stand, so that the others can be read meanwhile. */
const stayInPlace = () => null

const stepBetween =
  (isPlace: IsPlace): KeyboardCoordinateGetter =>
  (event, { context }) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.code]
    const { active, over, droppableContainers, droppableRects, collisionRect } = context
    if (step === undefined || !collisionRect) return undefined
    event.preventDefault()
    const places = droppableContainers
      .getEnabled()
      .flatMap((container) => {
        const rect = droppableRects.get(container.id)
        return rect && isPlace(active, container) ? [{ id: container.id, rect }] : []
      })
      .toSorted((a, b) => a.rect.top - b.rect.top)
    const current = places.findIndex(({ id }) => id === (over ?? active)?.id)
    const next = places[current + step]?.rect
    return next && { x: collisionRect.left, y: next.top + (next.height - collisionRect.height) / 2 }
  }
