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

/** The library that a person has open beside a conversation, and the document in it. */
export interface OpenLibrary {
  library: DocumentLibrary
  path?: string
}

/** It is there again after a restart. */
export const openLibraryOf = storePerKey((sessionId) => new Store(readOpenLibrary(sessionId)))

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

export function keepOpen(sessionId: string, open: OpenLibrary | undefined): void {
  openLibraryOf(sessionId).set(open)
  writeStorage(storageKey(sessionId), open ? JSON.stringify(open) : null)
}

function readOpenLibrary(sessionId: string): OpenLibrary | undefined {
  const stored = readStoredJson(storageKey(sessionId))
  return isRecord(stored) && isRecord(stored.library) ? (stored as unknown as OpenLibrary) : undefined
}

const storageKey = (sessionId: string) => `loomdesk.open-document.${sessionId}`

onEvent(({ kind, sessionId, payload }) => {
  if (kind !== 'session-state' || payload.state !== 'closed') return
  keepOpen(sessionId, undefined)
  const own = JSON.stringify({ sessionId } satisfies DocumentLibrary)
  void import('../files/fileDrafts.ts').then(({ deleteFileDraftsOf }) => deleteFileDraftsOf(own)).catch(() => {})
})
