import { isRecord } from '@loomdesk/engine-shared/browser'
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import type { Workbench } from '../../contributions/index.ts'
import { onEvent } from '../../ipc/index.ts'
import { readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'

/** Where a document stands. */
export interface DocumentPlace {
  library: DocumentLibrary
  path: string
}

/** The document that a person has open beside a conversation. It is there again after a restart. */
export const openDocumentOf = storePerKey((sessionId) => new Store(readPlace(sessionId)))

/** Shows it beside the conversation on screen, and where there is none, in its place. */
export function openDocument(workbench: Pick<Workbench, 'now' | 'openPanel' | 'openView'>, place: DocumentPlace): void {
  const { session } = workbench.now()
  if (!session) {
    workbench.openView('document', place)
    return
  }
  keepOpen(session.id, place)
  workbench.openPanel('documents')
}

/** Undefined shows the list of all in its place. */
export function keepOpen(sessionId: string, place: DocumentPlace | undefined): void {
  openDocumentOf(sessionId).set(place)
  writeStorage(storageKey(sessionId), place ? JSON.stringify(place) : null)
}

function readPlace(sessionId: string): DocumentPlace | undefined {
  const stored = readStoredJson(storageKey(sessionId))
  const isPlace = isRecord(stored) && isRecord(stored.library) && typeof stored.path === 'string'
  return isPlace ? (stored as unknown as DocumentPlace) : undefined
}

const storageKey = (sessionId: string) => `loomdesk.open-document.${sessionId}`

onEvent(({ kind, sessionId, payload }) => {
  if (kind === 'session-state' && payload.state === 'closed') keepOpen(sessionId, undefined)
})
