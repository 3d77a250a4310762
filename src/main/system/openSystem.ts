import { organizationPolicySettings } from '@loomdesk/ipc/areas/organizationPolicy'
import { language, logLevel, safeMode, systemChannels, uiZoom } from '@loomdesk/ipc/areas/system'
import { sidebarSections, workspaceSettings } from '@loomdesk/ipc/areas/workspace'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { removeLeftovers } from './removeLeftovers.ts'
import { revealPath } from './revealPath.ts'
import { unsupportedUpdater } from './updater.ts'

interface Needs extends Pick<ServiceBase, 'config' | 'dataDir' | 'host'> {
  version: string
  /** As "es-MX". */
  systemLocale: string
  openExternal(url: string): Promise<void>
}

/** Tells interfaces what the application and its host can do. */
export async function openSystem({ config, dataDir, host, version, systemLocale, openExternal }: Needs) {
  // The interface speaks the system's language from the first start on.
  if (config.get(language) === undefined) await config.set(language, systemLocale.startsWith('es') ? 'es' : 'en')
  const updater = unsupportedUpdater(version)
  const channels = serve(systemChannels, {
    'system:capabilities': () => ({
      selectFolderDialog: false,
      revealPath: host === 'desktop',
      notify: false,
      hostKind: host,
      embeddedBrowser: false,
      resumableAttachmentUpload: false,
    }),
    'system:openExternal': ({ url }) => openExternal(url),
    'system:revealPath': ({ path }) => revealPath(path),
    'system:selectFolder': () => {
      throw new Error('This system has no folder dialog of its own.')
    },
    'system:safeModeGet': () => config.get(safeMode),
    'system:updateStatus': () => updater.status(),
    'system:checkUpdate': () => updater.check(),
    'system:installUpdate': () => updater.installNow(),
  })
  const sessionModule: SessionModule = {
    removal: {
      name: 'sidebar',
      async remove(sessionIds) {
        if (!sessionIds.some((id) => id in config.get(sidebarSections).assigned)) return
        await config.change(sidebarSections, ({ list, assigned }) => ({
          list,
          assigned: Object.fromEntries(Object.entries(assigned).filter(([id]) => !sessionIds.includes(id))),
        }))
      },
    },
  }
  return {
    settings: [language, uiZoom, logLevel, safeMode, ...workspaceSettings, ...organizationPolicySettings],
    channels,
    sessionModule,
    start: () => removeLeftovers(dataDir),
  }
}
