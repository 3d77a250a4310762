import { useMemo } from 'react'
import { useStore } from '../../store/index.ts'
import { DocumentPanel } from './DocumentPanel.tsx'
import { LibraryPanel } from './LibraryPanel.tsx'
import { keepOpen, openDocumentOf } from './openDocuments.ts'

/** The document that is open beside a conversation, else all documents of that. */
export function DocumentsTab({ sessionId }: { sessionId: string }) {
  const open = useStore(openDocumentOf(sessionId))
  const own = useMemo(() => ({ sessionId }), [sessionId])
  if (!open) return <LibraryPanel library={own} />
  const { library, path } = open
  return (
    <DocumentPanel
      key={JSON.stringify(open)}
      {...{ library, path }}
      onOpen={(other) => keepOpen(sessionId, { library, path: other })}
      onBack={() => keepOpen(sessionId, undefined)}
    />
  )
}
