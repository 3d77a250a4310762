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
  const { broadcast } = base
  const store = new FolderStore(base)
  const answer = () => ({ folders: store.describe() })
  const change = async (folderPath: string, work: Promise<void>) => {
    await work
    broadcast({ kind: 'folders-updated', payload: { folderPath } })
    return answer()
  }
  const channels = serve(folderChannels, {
    'folder:list': async () => {
      await store.seedOnce(listSessionFolders())
      return answer()
    },
    'folder:add': ({ path }) => change(path, store.add(path)),
    'folder:remove': ({ path }) => change(path, store.remove(path)),
    'folder:setDocsPath': ({ path, docsPath }) => change(path, store.setDocsPath(path, docsPath)),
    'folder:setWorktreesPath': ({ path, worktreesPath }) => change(path, store.setWorktreesPath(path, worktreesPath)),
    'folder:browse': (input, { deviceId }) => {
      const path = input?.path
      // Another device than the window sees the person's home and the folders in use.
      const known = [homedir(), ...store.list().map((folder) => folder.path), ...listSessionFolders()]
      return browseFolders(path, deviceId === LOCAL_DEVICE_ID ? [driveOf(path)] : known, input?.fileEnding)
    },
  })
  return { store, channels }
}
