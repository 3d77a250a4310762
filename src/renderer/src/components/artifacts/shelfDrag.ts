/*
 * Carries the key of a shelf row through a drag, under a type of its own that tells it from other
 * drags.
 */
import type { DragEvent } from 'react'

const ITEM_TYPE = 'text/loom-deliverable'

export function startShelfDrag({ dataTransfer }: DragEvent, key: string): void {
  dataTransfer.setData(ITEM_TYPE, key)
  dataTransfer.effectAllowed = 'move'
}

/**
 * Looks at the types alone, because browsers withhold the data itself until the drop.
 */
export const isShelfDrag = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes(ITEM_TYPE)

export const readShelfDrag = ({ dataTransfer }: DragEvent): string => dataTransfer.getData(ITEM_TYPE)
