import { memoryDirectory, memoryEnabled, memoryRuntime } from '@loomdesk/ipc/areas/memory'
import { language } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { MemoryEditor } from './memoryEditor.ts'
import { createMemoryExtension } from './memoryExtension.ts'
import { MemoryFolders } from './memoryFolders.ts'
import { buildMemoryHandlers } from './memoryHandlers.ts'
import { resolvePersonalMemoryDir } from './memoryPaths.ts'
import { ProjectNotes } from './projectNotes.ts'
import { type RememberingSession, SessionMemories, type SessionMemoriesNeeds } from './sessionMemories.ts'

interface Needs extends ServiceBase, Pick<SessionMemoriesNeeds, 'askOnce' | 'getSession' | 'readAuxiliaryModel'> {
  /** Where the desktop keeps the key that protects the stored ones. */
  appDataDir?: string | undefined
  listProjectFolders: () => readonly string[]
  /** The newest last. */
  listSessions: () => readonly RememberingSession[]
  /** Lets live sessions start anew before their next turn. */
  renewEngines: () => void
}

/** Opens what agents remember from one session to the next. */
export function openMemory(needs: Needs) {
  const { config, homeDir, getSession, listSessions, renewEngines } = needs
  const folders = new MemoryFolders(needs)
  const notes = new ProjectNotes({ ...needs, folders })
  const sessions = new SessionMemories({ ...needs, folders, notes })
  const sessionModule: SessionModule = {
    extendConfig(sessionId, sessionConfig) {
      const memoryDir = folders.resolveSessionMemoryDir(getSession(sessionId).projectPath)
      if (memoryDir === undefined) return sessionConfig
      const extension = createMemoryExtension({
        memoryDir,
        personalMemoryDir: resolvePersonalMemoryDir(homeDir),
        getLanguage: () => config.get(language) ?? 'es',
        messageBuilder: sessions.createMessageBuilder(sessionId),
      })
      return { ...sessionConfig, extensions: [...(sessionConfig.extensions ?? []), extension] }
    },
    onEngineReleased: (sessionId) => sessions.forget(sessionId),
  }
  return {
    folders,
    settings: [memoryEnabled, memoryDirectory, memoryRuntime],
    channels: buildMemoryHandlers({ editor: new MemoryEditor({ ...needs, folders }), notes, sessions, getSession }),
    sessionModule,
    start: () => notes.migrateLegacyProjectMemory(listSessions()),
    dispose: config.onChange((keys) => {
      if (!keys.some((key) => key === memoryEnabled.key || key === memoryDirectory.key)) return
      folders.clearMemoryDirCache()
      renewEngines()
    }),
  }
}
