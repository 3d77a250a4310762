import { homedir } from 'node:os'
import { type HandlerTable, LOCAL_DEVICE_ID } from '../ipc/index.ts'
import { browseFolders, driveOf } from './browseFolders.ts'
import { globFiles } from './globFiles.ts'

interface FileHandlerNeeds {
  /** The folder in which the session's agent works. */
  resolveCwd(sessionId: string): string
  /** The folders of the sidebar and of all sessions, archived ones included. */
  listKnownFolders(): string[]
}

export function buildFileHandlers({ resolveCwd, listKnownFolders }: FileHandlerNeeds) {
  return {
    'fs:glob': ({ sessionId, query, limit }) => globFiles(resolveCwd(sessionId), query, limit),
    'folder:browse': (input, { deviceId }) => {
      const path = input?.path
      return browseFolders(path, deviceId === LOCAL_DEVICE_ID ? [driveOf(path)] : [homedir(), ...listKnownFolders()])
    },
  } satisfies HandlerTable
}
