import { closestCorners, pointerWithin, type Active, type Collision, type CollisionDetection } from '@dnd-kit/core'
import type { IsPlace } from '../sorting/index.ts'
import type { TaskTarget } from './taskOrder.ts'

/** What can be moved, and where it can be put down. */
export type DropPlace =
  | { kind: 'task'; itemId: string }
  | { kind: 'category'; categoryId: string }
  /** All of a group: a task that is put there comes last. */
  | { kind: 'group'; categoryId: string | null; isEmpty: boolean }

/** The id of all of a group as a place, since its heading has the group's own. */
export const dropZoneOf = (categoryId: string | null): string => `group:${categoryId ?? ''}`

/** The place that a part of the page stands for. It is stored in the `data` of the part. */
export const placeOf = (part: { data: Active['data'] } | null): DropPlace | undefined =>
  part?.data.current as DropPlace | undefined

/** Under the pointer a task counts more than its group. The arrow keys stop at tasks, and at groups that have none. */
export const findDropPlace: CollisionDetection = (move) => {
  const { active, pointerCoordinates, droppableContainers, droppableRects } = move
  const among = (isWanted: (place: DropPlace) => boolean) => ({
    ...move,
    droppableContainers: droppableContainers.filter((container) => isWanted(placeOf(container)!)),
  })
  if (placeOf(active)?.kind === 'category') return closestCorners(among(({ kind }) => kind === 'category'))

  const tasks = pointerCoordinates && pointerWithin(among(({ kind }) => kind === 'task'))
  if (tasks?.length === 0) return pointerWithin(among(({ kind }) => kind === 'group'))
  const [nearest] = tasks ?? closestCorners(among(isStop))
  const rect = nearest && droppableRects.get(nearest.id)
  if (!rect) return []
  const isBelow = pointerCoordinates
    ? pointerCoordinates.y > rect.top + rect.height / 2
    : rect.top > (droppableRects.get(active.id)?.top ?? 0)
  return [{ ...nearest, data: { ...nearest.data, side: isBelow ? 'after' : 'before' } }]
}

export const isDropPlace: IsPlace = (moved, container) => {
  const place = placeOf(container)!
  return placeOf(moved)?.kind === 'category' ? place.kind === 'category' : isStop(place)
}

const isStop = (place: DropPlace) => place.kind === 'task' || (place.kind === 'group' && place.isEmpty)

/** On which side of what lies below it a moved task would stand. */
export const sideOf = (collision: Collision | undefined): 'before' | 'after' =>
  (collision?.data?.side as 'before' | 'after' | undefined) ?? 'before'

export function targetOf(place: DropPlace | undefined, collision: Collision | undefined): TaskTarget | undefined {
  if (place?.kind === 'task') return { itemId: place.itemId, side: sideOf(collision) }
  return place?.kind === 'group' ? { categoryId: place.categoryId } : undefined
}
