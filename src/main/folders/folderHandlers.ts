/*
 * Answers the folder channels from a FolderStore. A change is awaited first and the whole list is
 * then described anew, so the caller sees its own change in the answer. Browsing only reads, and
 * takes the roots it hands on from the device that asks.
 */
import { homedir } from 'node:os'
import { folderChannels } from '@loomdesk/ipc/areas/folder'
import { browseFolders, driveOf } from '../files/index.ts'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import type { FolderStore } from './folderStore.ts'

interface FolderHandlerNeeds {
  folders: FolderStore
  /** The folders of all sessions, archived ones included. */
  listSessionFolders(): string[]
}

export function buildFolderHandlers({ folders, listSessionFolders }: FolderHandlerNeeds) {
  const answer = () => ({ folders: folders.describe() })
  return serve(folderChannels, {
    'folder:list': async () => {
      // Comes before the answer, so the very first list already holds the folders of the sessions.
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
    'folder:browse': (input, { deviceId }) => {
      const path = input?.path
      // Another device than the window sees the person's home and the folders in use.
      const known = [homedir(), ...folders.list().map((folder) => folder.path), ...listSessionFolders()]
      // The local device gets the drive of the asked path as its single root, even when no path
      // was given.
      return browseFolders(path, deviceId === LOCAL_DEVICE_ID ? [driveOf(path)] : known)
    },
  })
}
