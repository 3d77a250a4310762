import type { ChannelAnswer } from '@loomdesk/ipc'
import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import { invoke, onEvent } from '../../ipc/index.ts'
import { SharedReading, useStore } from '../../store/index.ts'

/** The folders of the sidebar. */
export const folderList: SharedReading<readonly WorkspaceFolder[]> = new SharedReading<readonly WorkspaceFolder[]>({
  read: async () => (await invoke('folder:list')).folders,
  follow: (onChange) =>
    onEvent(({ kind, payload }) => {
      const folders = folderList.getState().value ?? []
      // An agent may just have written the first file of an empty folder, or the first document.
      const mayBeFilled = kind === 'session-state' && folders.some(({ diskEmpty }) => diskEmpty)
      const mayHaveDocuments =
        (kind === 'documents-changed' || (kind === 'session-state' && payload.state === 'completed')) &&
        folders.some(({ hasDocuments }) => !hasDocuments)
      if (kind === 'folders-updated' || mayBeFilled || mayHaveDocuments) onChange()
    }),
})

const none: readonly WorkspaceFolder[] = []

/** The folders of the sidebar, the same for everybody who shows them. */
export function useFolders() {
  const { value, error } = useStore(folderList)
  return { folders: value ?? none, loading: value === undefined && error === null, error, ...folderActions }
}

/** Each fails as its request does, and then the list stays as it was. */
const folderActions = {
  reload: folderList.reload,
  add: (path: string) => publish(invoke('folder:add', { path })),
  /** Takes it off the list. Nothing on the disk is touched. */
  remove: (path: string) => publish(invoke('folder:remove', { path })),
  /** Null stands for the usual place, here and below. */
  setDocsPath: (path: string, docsPath: string | null) => publish(invoke('folder:setDocsPath', { path, docsPath })),
  setWorktreesPath: (path: string, worktreesPath: string | null) =>
    publish(invoke('folder:setWorktreesPath', { path, worktreesPath })),
}

async function publish(answer: Promise<ChannelAnswer<'folder:list'>>): Promise<void> {
  folderList.publish((await answer).folders)
}
