/*
 * Shows, beside a conversation, either one open document or the list of a library, with a switch
 * when there are several libraries. What is open is stored per conversation: a place with a path
 * means a document, and a place without one means a chosen library. Opening, going back and
 * switching all write to that store, and the tab draws itself from it.
 */
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { folderNameOf, samePath, useFolders } from '../folders/index.ts'
import { useSession } from '../sessions/index.ts'
import { SegmentedControl } from '../ui/index.ts'
import { DocumentPanel } from './DocumentPanel.tsx'
import { isSameLibrary } from './libraries.ts'
import { LibraryPanel } from './LibraryPanel.tsx'
import { useLinkedFolder } from './linkedFolders.ts'
import { keepOpen, openLibraryOf } from './openDocuments.ts'
import { sessionDocuments } from './sessionDocuments.ts'

/** The document that is open beside a conversation, else all that belong there. */
export function DocumentsTab({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const open = useStore(openLibraryOf(sessionId))
  const libraries = useLibraries(sessionId, open?.library)
  // The person's choice comes first, then the first library that has documents, then the
  // conversation's own. With an empty conversation and a folder that has documents, the folder is
  // shown.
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
  // Serves as the React key, so another library starts with fresh state, and as the value of the
  // switch. The chosen value is parsed back into a library.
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

/** The libraries of the conversation or its project, of its folder, and the open one, which may be any other. */
function useLibraries(sessionId: string, open: DocumentLibrary = { sessionId }) {
  const { t } = useTranslation()
  const session = useSession(sessionId)
  const linked = useLinkedFolder(open)
  // Stays undefined while the session is not known, and the folder's library is then left out.
  const folder = useFolders().folders.find(({ path }) => session && samePath(path, session.projectPath))
  const hasOwn = useStore({ subscribe: sessionDocuments.subscribe, getState: () => sessionDocuments.has(sessionId) })
  // The project's files can be named by the session or by the project. When the open library uses
  // the project's form, that same object goes into the list, so its text form matches the selected
  // value of the switch.
  const isOfProject = session?.projectId !== undefined && isSameLibrary(open, { projectFilesId: session.projectId })
  const libraries = [
    {
      library: isOfProject ? open : { sessionId },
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
  // An open library that is already listed must not appear twice.
  if (libraries.some(({ library }) => isSameLibrary(library, open))) return libraries
  const path = linked?.path ?? open.folderPath
  const label = path === undefined ? t('documents.name') : folderNameOf(path)
  // The open library is added last under the name of its folder, or a general one if it has no
  // path. It counts as having documents because the person opened it.
  return [...libraries, { library: open, label, hasDocuments: true }]
}
