import type { DragEvent } from 'react'

const idType = 'text/loom-item-id'

/** Lets a project or a session be dragged into a section. */
export function startItemDrag({ dataTransfer }: DragEvent, id: string, kind: 'project' | 'session'): void {
  dataTransfer.setData('text/loom-drag-type', 'item')
  dataTransfer.setData('text/loom-drag-item', 'true')
  dataTransfer.setData(idType, id)
  dataTransfer.setData('text/loom-item-kind', kind)
  dataTransfer.effectAllowed = 'move'
}

/** While it is dragged, only the kinds of its data can be read. */
export const isItemDrag = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes(idType)

export const readDraggedItem = ({ dataTransfer }: DragEvent): string => dataTransfer.getData(idType)
