import { useWorkbench } from '../../contributions/index.ts'
import { DocumentPanel } from './DocumentPanel.tsx'
import type { DocumentPlace } from './openDocuments.ts'

/** A document where there is no conversation to show it beside. */
export function DocumentPage({ library, path }: DocumentPlace) {
  const { openView, closeView } = useWorkbench()
  return (
    <DocumentPanel
      key={JSON.stringify({ library, path })}
      {...{ library, path }}
      onOpen={(other) => openView('document', { library, path: other })}
      onBack={closeView}
    />
  )
}
