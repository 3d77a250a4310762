import { homedir } from 'node:os'
import { folderChannels } from '@loomdesk/ipc/areas/folder'
import { browseFolders, driveOf } from '../files/index.ts'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { FolderStore } from './folderStore.ts'

interface Needs extends ServiceBase {
  /** The folders of all sessions, archived ones included. */
  listSessionFolders(): string[]
}

/** Opens the folders that a person works in, as the sidebar shows them. */
export function openFolders({ listSessionFolders, ...base }: Needs) {
  const store = new FolderStore(base)
  const answer = () => ({ folders: store.describe() })
  const channels = serve(folderChannels, {
    'folder:list': async () => {
      await store.seedOnce(listSessionFolders())
      return answer()
    },
    'folder:add': async ({ path }) => {
      await store.add(path)
      return answer()
    },
    'folder:remove': async ({ path }) => {
      await store.remove(path)
      return answer()
    },
    'folder:setDocsPath': async ({ path, docsPath }) => {
      await store.setDocsPath(path, docsPath)
      return answer()
    },
    'folder:setWorktreesPath': async ({ path, worktreesPath }) => {
      await store.setWorktreesPath(path, worktreesPath)
      return answer()
    },
    'folder:browse': (input, { deviceId }) => {
      const path = input?.path
      // Another device than the window sees the person's home and the folders in use.
      const known = [homedir(), ...store.list().map((folder) => folder.path), ...listSessionFolders()]
      return browseFolders(path, deviceId === LOCAL_DEVICE_ID ? [driveOf(path)] : known)
    },
  })
  return { store, channels }
}
