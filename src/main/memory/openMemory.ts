import { memoryDirectory, memoryEnabled } from '@loomdesk/ipc/areas/memory'
import { language } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { createMemoryExtension } from './memoryExtension.ts'
import { MemoryFolders } from './memoryFolders.ts'
import { resolvePersonalMemoryDir } from './memoryPaths.ts'

interface Needs extends ServiceBase {
  /** Where the desktop keeps the key that protects the stored ones. */
  appDataDir?: string | undefined
  getProjectPath: (sessionId: string) => string
  listProjectFolders: () => readonly string[]
  /** Lets live sessions start anew before their next turn. */
  renewEngines: () => void
}

/** Opens what agents remember from one session to the next. */
export function openMemory({ getProjectPath, renewEngines, ...needs }: Needs) {
  const { config, homeDir } = needs
  const folders = new MemoryFolders(needs)
  const sessionModule: SessionModule = {
    extendConfig(sessionId, sessionConfig) {
      const memoryDir = folders.resolveSessionMemoryDir(getProjectPath(sessionId))
      if (memoryDir === undefined) return sessionConfig
      const extension = createMemoryExtension({
        memoryDir,
        personalMemoryDir: resolvePersonalMemoryDir(homeDir),
        getLanguage: () => config.get(language) ?? 'es',
      })
      return { ...sessionConfig, extensions: [...(sessionConfig.extensions ?? []), extension] }
    },
  }
  return {
    folders,
    settings: [memoryEnabled, memoryDirectory],
    sessionModule,
    dispose: config.onChange((keys) => {
      if (!keys.some((key) => key === memoryEnabled.key || key === memoryDirectory.key)) return
      folders.clearMemoryDirCache()
      renewEngines()
    }),
  }
}
