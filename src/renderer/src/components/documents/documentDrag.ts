/*
 * Lets documents be dragged into folders of their library, and files of the computer be copied
 * into them. The start of a drag writes library and path as JSON under a type of its own; the drop
 * reads them back and passes them to the actions.
 */
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { isRecord } from '@loomdesk/engine-shared/browser'
import { type DragEvent, useState } from 'react'
import type { DocumentActions } from './documentActions.ts'
import { isSameLibrary } from './libraries.ts'

/**
 * In small letters, because browsers turn types into these and the check in onDragOver compares
 * exactly.
 */
const PATH_TYPE = 'text/loom-document-path'

export function startDocumentDrag({ dataTransfer }: DragEvent, library: DocumentLibrary, path: string): void {
  dataTransfer.setData(PATH_TYPE, JSON.stringify({ scope: library, path }))
  dataTransfer.effectAllowed = 'move'
}

interface DropNeeds {
  actions: DocumentActions
  /** "" for the library itself. Undefined where nothing can be dropped. */
  folder: string | undefined
}

/** Takes documents of the same library and files of the computer into a folder. */
export function useDocumentDrop({ actions, folder }: DropNeeds) {
  const [isOver, setOver] = useState(false)
  if (folder === undefined) return { isOver: false, handlers: {} }
  return {
    isOver,
    handlers: {
      onDragOver(event: DragEvent) {
        const { types } = event.dataTransfer
        // During a drag browsers reveal only the types, not the data. Whether the library is the
        // same can therefore be checked only on the drop.
        if (!types.includes('Files') && !types.includes(PATH_TYPE)) return
        // The window has a use of its own for files.
        event.preventDefault()
        event.stopPropagation()
        setOver(true)
      },
      onDragLeave: () => setOver(false),
      onDrop(event: DragEvent) {
        event.preventDefault()
        event.stopPropagation()
        setOver(false)
        const { files } = event.dataTransfer
        // Files come first: a drop that carries any is an import, and its path is not looked at.
        if (files.length > 0) void actions.importFiles([...files], folder)
        else void moveDropped(event.dataTransfer.getData(PATH_TYPE), folder, actions)
      },
    },
  }
}

async function moveDropped(payload: string, folder: string, actions: DocumentActions): Promise<void> {
  const dragged = readPayload(payload)
  if (dragged && isSameLibrary(dragged.library, actions.library)) await actions.moveInto(dragged.path, folder)
}

function readPayload(payload: string): { library: DocumentLibrary; path: string } | undefined {
  try {
    const dragged: unknown = JSON.parse(payload)
    // Other programs can use the same type, so the shape is checked before anything is moved.
    if (!isRecord(dragged) || !isRecord(dragged.scope) || typeof dragged.path !== 'string') return undefined
    return { library: dragged.scope, path: dragged.path }
  } catch {
    return undefined
  }
}
