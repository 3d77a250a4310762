import { onEvent } from '../../ipc/index.ts'
import { FileDocument } from './fileDocument.ts'
import { type FileSource, sessionFile } from './fileSource.ts'
import { openFilesOf } from './openFiles.ts'

const documents = new Map<string, FileDocument>()

/** The document of an open file of a session's folder. */
export const documentOf = (sessionId: string, path: string): FileDocument => openDocument(sessionFile(sessionId, path))

/** Answers the document of a file, always the same one until `forgetDocument`. */
export function openDocument(source: FileSource): FileDocument {
  const key = keyOf(source.owner, source.path)
  const document = documents.get(key) ?? new FileDocument(source)
  documents.set(key, document)
  return document
}

export function forgetDocument(owner: string, path: string): void {
  documents.get(keyOf(owner, path))?.dispose()
  documents.delete(keyOf(owner, path))
}

const keyOf = (owner: string, path: string) => `${owner}/${path}`

/** Stores the texts of all open files that are not saved, for the next start. */
export function keepAll(): void {
  for (const document of documents.values()) document.keep()
}
// Any of these events may be the last one that the page receives.
addEventListener('beforeunload', keepAll)
addEventListener('pagehide', keepAll)
document.addEventListener('visibilitychange', keepAll)

onEvent(({ kind, sessionId, payload }) => {
  if (kind === 'session-state' && payload.state === 'closed') {
    for (const [key, document] of documents) {
      if (!key.startsWith(keyOf(sessionId, ''))) continue
      document.dispose()
      documents.delete(key)
    }
  }
  if (kind !== 'files-changed') return
  const { changes } = payload
  for (const path of openFilesOf(sessionId).getState().paths) {
    const hasChanged = changes === 'rescan' || changes.some((change) => `${path}/`.startsWith(`${change.path}/`))
    if (hasChanged) void documents.get(keyOf(sessionId, path))?.refresh()
  }
})
