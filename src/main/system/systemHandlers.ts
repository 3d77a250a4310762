import type { SystemCapabilities } from '@loomdesk/ipc'
import { analyzeCommandRules } from '../approvals/index.ts'
import type { HandlerTable } from '../ipc/index.ts'
import type { Logger } from '../platform/index.ts'
import { readSafeModeState } from './safeMode.ts'
import { unsupportedUpdater } from './updater.ts'

interface SystemHandlerNeeds {
  getConfig(key: string): unknown
  setConfig(key: string, value: unknown): Promise<void>
  version: string
  openExternal(url: string): Promise<void>
  logger: Pick<Logger, 'warn'>
}

const capabilities: SystemCapabilities = {
  selectFolderDialog: false,
  revealPath: false,
  notify: false,
  hostKind: 'desktop',
  embeddedBrowser: false,
  resumableAttachmentUpload: false,
}

// These change only through the services that check them.
const reservedSettings = new Set(['providers', 'settingsSync', 'team.activeOrganization', 'team.activeRole'])

export function buildSystemHandlers(needs: SystemHandlerNeeds) {
  const { getConfig, setConfig, version, openExternal } = needs
  const updater = unsupportedUpdater(version)
  return {
    'config:get': ({ key }) => getConfig(key),
    'config:set': async ({ key, value }) => {
      if (reservedSettings.has(key)) throw new Error(`The setting "${key}" cannot be changed directly.`)
      warnOfConflictingRules(key, value, needs)
      await setConfig(key, value)
    },
    'system:capabilities': () => capabilities,
    'system:openExternal': ({ url }) => openExternal(url),
    'system:selectFolder': () => {
      throw new Error('This system has no folder dialog of its own.')
    },
    'system:safeModeGet': () => readSafeModeState(getConfig),
    'system:updateStatus': () => updater.status(),
    'system:checkUpdate': () => updater.check(),
    'system:installUpdate': () => updater.installNow(),
  } satisfies HandlerTable
}

/** Never keeps a rule from being stored. */
function warnOfConflictingRules(key: string, value: unknown, { getConfig, logger }: SystemHandlerNeeds): void {
  if (key !== 'permissions.bashAllow' && key !== 'permissions.bashDeny') return
  const lists = ['permissions.bashAllow', 'permissions.bashDeny'].map((name) =>
    name === key ? value : getConfig(name),
  )
  const [allow, deny] = lists.map((list) =>
    Array.isArray(list) ? list.filter((rule) => typeof rule === 'string') : [],
  )
  const warnings = analyzeCommandRules(allow ?? [], deny ?? [])
  if (warnings.length > 0) logger.warn({ key, warnings }, 'permission rules need review')
}
