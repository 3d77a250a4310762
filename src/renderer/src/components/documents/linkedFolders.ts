import type { LinkedFolder } from '@loomdesk/ipc/areas/documents'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, storePerKey } from '../../store/index.ts'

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
