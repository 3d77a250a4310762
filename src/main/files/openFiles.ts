import { fsChannels } from '@loomdesk/ipc/areas/fs'
import { LOCAL_DEVICE_ID, serve } from '../ipc/index.ts'
import { driveOf, resolveBrowsableDirectory } from './browseFolders.ts'
import { globFiles } from './globFiles.ts'

interface Needs {
  /** The folder in which the session's agent works. */
  resolveCwd(sessionId: string): string
  /** The folders of the sidebar and of all sessions, archived ones included. */
  listKnownFolders(): string[]
}

/** Lets people find files and folders by their names. */
export function openFiles({ resolveCwd, listKnownFolders }: Needs) {
  const channels = serve(fsChannels, {
    'fs:glob': async ({ query, limit, ...place }, { deviceId }) => {
      if ('sessionId' in place) return globFiles(resolveCwd(place.sessionId), query, limit)
      const { folder } = place
      // The window may begin a session anywhere, and another device sees no file names beyond the folders in use.
      const roots = deviceId === LOCAL_DEVICE_ID ? [driveOf(folder)] : listKnownFolders()
      const { resolved } = await resolveBrowsableDirectory(folder, roots)
      return globFiles(resolved, query, limit)
    },
  })
  return { channels }
}
