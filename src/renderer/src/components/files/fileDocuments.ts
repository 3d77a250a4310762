import { onEvent } from '../../ipc/index.ts'
import { FileDocument } from './fileDocument.ts'
import { openFilesOf } from './openFiles.ts'

const documents = new Map<string, FileDocument>()

/** The document of an open file. It lives until the file is closed. */
export function documentOf(sessionId: string, path: string): FileDocument {
  const key = keyOf(sessionId, path)
  const document = documents.get(key) ?? new FileDocument(sessionId, path)
  documents.set(key, document)
  return document
}

export function forgetDocument(sessionId: string, path: string): void {
  documents.get(keyOf(sessionId, path))?.dispose()
  documents.delete(keyOf(sessionId, path))
}

const keyOf = (sessionId: string, path: string) => `${sessionId}/${path}`

function keepAll(): void {
  for (const document of documents.values()) document.keep()
}
// Each of them may be the last that a page hears.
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
