/*
 * Serves system channels for a host that can neither update itself nor show a folder dialog.
 * Capabilities are one constant object, safe mode is read from the config at each request, and the
 * update channels go to a single updater made from the given version.
 */
import { safeMode, type SystemCapabilities, systemChannels } from '@loomdesk/ipc/areas/system'
import { serve } from '../ipc/index.ts'
import type { ConfigStore } from '../platform/index.ts'
import { unsupportedUpdater } from './updater.ts'

interface SystemHandlerNeeds {
  config: Pick<ConfigStore, 'get'>
  version: string
  openExternal(url: string): Promise<void>
}

const capabilities: SystemCapabilities = {
  selectFolderDialog: false,
  revealPath: false,
  notify: false,
  hostKind: 'desktop',
  embeddedBrowser: false,
  resumableAttachmentUpload: false,
}

export function buildSystemHandlers({ config, version, openExternal }: SystemHandlerNeeds) {
  const updater = unsupportedUpdater(version)
  return serve(systemChannels, {
    'system:capabilities': () => capabilities,
    'system:openExternal': ({ url }) => openExternal(url),
    'system:selectFolder': () => {
      // Agrees with `selectFolderDialog: false` above. Whoever changes one has to change the
      // other.
      throw new Error('This system has no folder dialog of its own.')
    },
    'system:safeModeGet': () => config.get(safeMode),
    'system:updateStatus': () => updater.status(),
    'system:checkUpdate': () => updater.check(),
    'system:installUpdate': () => updater.installNow(),
  })
}
