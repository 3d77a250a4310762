import type { DocumentLibrary, LinkedFolder } from '@loomdesk/ipc/areas/documents'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, Store, storePerKey, useStore } from '../../store/index.ts'

/** The folders elsewhere whose files belong to a project's documents. */
export const linkedFoldersOf = storePerKey(
  (projectId) =>
    new SharedReading<readonly LinkedFolder[]>({
      read: () => invoke('documents:linkedFolders', { projectId }),
      follow: (onChange) =>
        onEvent(({ kind, payload }) => {
          if (kind === 'documents-changed' && payload.linksChanged && payload.projectFilesId === projectId) onChange()
        }),
    }),
)

/** The folder elsewhere that the library is, if it is one. */
export function useLinkedFolder({ projectFilesId, linkedFolderId }: DocumentLibrary): LinkedFolder | undefined {
  const isLinked = projectFilesId !== undefined && linkedFolderId !== undefined
  const { value = [] } = useStore(isLinked ? linkedFoldersOf(projectFilesId) : noFolders)
  return value.find(({ id }) => id === linkedFolderId)
}

const noFolders = new Store<{ value?: readonly LinkedFolder[] }>({})
