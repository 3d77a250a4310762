import type { HandlerTable } from '../ipc/index.ts'
import type { FolderStore } from './folderStore.ts'

interface FolderHandlerNeeds {
  folders: FolderStore
  /** The folders of all sessions, archived ones included. */
  listSessionFolders(): string[]
}

export function buildFolderHandlers({ folders, listSessionFolders }: FolderHandlerNeeds) {
  const answer = () => ({ folders: folders.describe() })
  return {
    'folder:list': async () => {
      await folders.seedOnce(listSessionFolders())
      return answer()
    },
    'folder:add': async ({ path }) => {
      await folders.add(path)
      return answer()
    },
    'folder:remove': async ({ path }) => {
      await folders.remove(path)
      return answer()
    },
    'folder:setDocsPath': async ({ path, docsPath }) => {
      await folders.setDocsPath(path, docsPath)
      return answer()
    },
    'folder:setWorktreesPath': async ({ path, worktreesPath }) => {
      await folders.setWorktreesPath(path, worktreesPath)
      return answer()
    },
  } satisfies HandlerTable
}
