import { isRecord } from '@loomdesk/engine-shared/browser'
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import type { Workbench } from '../../contributions/index.ts'
import { onEvent } from '../../ipc/index.ts'
import { readStoredJson, Store, storePerKey, writeStorage } from '../../store/index.ts'
import { isSameLibrary } from './libraries.ts'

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

/** The library that a session has open. It is open again after a restart. */
export const openLibraryOf = storePerKey((sessionId) => new Store(readOpenLibrary(sessionId)))

/** The document that is shown where there is no conversation. */
export const documentInView = new Store<DocumentPlace | undefined>(undefined)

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

/** A document that was moved stays open, with what is not saved in it. */
export async function followMovedDocument(
  { now, openView }: Pick<Workbench, 'now' | 'openView'>,
  { library, fromPath, toPath }: { library: DocumentLibrary; fromPath: string; toPath: string },
): Promise<void> {
  const findPlace = (path: string) =>
    `${path}/`.startsWith(`${fromPath}/`) ? toPath + path.slice(fromPath.length) : undefined
  const { moveDrafts } = await import('./moveDrafts.ts')
  // Where the page may store nothing, there are no drafts.
  await moveDrafts(JSON.stringify(library), findPlace).catch(() => {})
  const { session } = now()
  const open = session ? openLibraryOf(session.id).getState() : documentInView.getState()
  if (open?.path === undefined || !isSameLibrary(open.library, library)) return
  const path = findPlace(open.path)
  if (path === undefined) return
  if (session) keepOpen(session.id, { library: open.library, path })
  else openView('document', { library: open.library, path })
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
