import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { folderNameOf, samePath, useFolders } from '../folders/index.ts'
import { useSession } from '../sessions/index.ts'
import { SegmentedControl } from '../ui/index.ts'
import { DocumentPanel } from './DocumentPanel.tsx'
import { LibraryPanel } from './LibraryPanel.tsx'
import { keepOpen, openLibraryOf } from './openDocuments.ts'
import { sessionDocuments } from './sessionDocuments.ts'

/** The document that is open beside a conversation, else all that belong there. */
export function DocumentsTab({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const open = useStore(openLibraryOf(sessionId))
  const libraries = useLibraries(sessionId)
  const library = open?.library ?? libraries.find(({ hasDocuments }) => hasDocuments)?.library ?? { sessionId }
  if (open?.path !== undefined) {
    return (
      <DocumentPanel
        key={JSON.stringify(open)}
        library={library}
        path={open.path}
        onOpen={(path) => keepOpen(sessionId, { library, path })}
        onBack={() => keepOpen(sessionId, { library })}
      />
    )
  }
  const key = JSON.stringify(library)
  return (
    <LibraryPanel key={key} library={library}>
      {libraries.length > 1 && (
        <SegmentedControl
          label={t('documents.whose')}
          options={libraries.map(({ library: other, label }) => ({ value: JSON.stringify(other), label }))}
          value={key}
          onValueChange={(chosen) => keepOpen(sessionId, { library: JSON.parse(chosen) as DocumentLibrary })}
        />
      )}
    </LibraryPanel>
  )
}

/** Those of the conversation or its project, and those of its folder. */
function useLibraries(sessionId: string) {
  const { t } = useTranslation()
  const session = useSession(sessionId)
  const folder = useFolders().folders.find(({ path }) => session && samePath(path, session.projectPath))
  const hasOwn = useStore({ subscribe: sessionDocuments.subscribe, getState: () => sessionDocuments.has(sessionId) })
  return [
    {
      library: { sessionId } as DocumentLibrary,
      label: session?.projectId ? t('documents.ofProject') : t('documents.ofSession'),
      hasDocuments: hasOwn,
    },
    ...(folder
      ? [
          {
            library: { folderPath: folder.path },
            label: folderNameOf(folder.path),
            hasDocuments: folder.hasDocuments === true,
          },
        ]
      : []),
  ]
}
