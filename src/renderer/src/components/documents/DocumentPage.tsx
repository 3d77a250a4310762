/*
 * Shows one document as a view of its own and records it as the document in view, which the
 * sidebar uses to mark its line. Opening another document replaces the view, and going back closes
 * it.
 */
import { useEffect } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { DocumentPanel } from './DocumentPanel.tsx'
import { documentInView, type DocumentPlace } from './openDocuments.ts'

/** A document where there is no conversation to show it beside. */
export function DocumentPage({ library, path }: DocumentPlace) {
  const { openView, closeView } = useWorkbench()
  // On a change of document the cleanup empties the record before the new place is set, so a
  // closed page leaves no line marked.
  useEffect(() => {
    documentInView.set({ library, path })
    return () => documentInView.set(undefined)
  }, [library, path])
  return (
    <DocumentPanel
      key={JSON.stringify({ library, path })}
      {...{ library, path }}
      onOpen={(other) => openView('document', { library, path: other })}
      onBack={closeView}
    />
  )
}
