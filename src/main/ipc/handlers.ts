import type { SystemCapabilities } from '@loomdesk/ipc'
import type { HandlerTable } from './dispatch.ts'

export interface HandlerNeeds {
  getConfig(key: string): unknown
  setConfig(key: string, value: unknown): Promise<void>
  capabilities: SystemCapabilities
  openExternal(url: string): Promise<void>
}

// What an organisation imposes, and who the person is in it, changes only through the services that check it.
const reservedSettings = new Set(['settingsSync', 'team.activeOrganization', 'team.activeRole'])

export function buildHandlers({ getConfig, setConfig, capabilities, openExternal }: HandlerNeeds): HandlerTable {
  return {
    'config:get': ({ key }) => getConfig(key),
    'config:set': ({ key, value }) => {
      if (reservedSettings.has(key)) throw new Error(`The setting "${key}" cannot be changed directly.`)
      return setConfig(key, value)
    },
    'system:capabilities': () => capabilities,
    'system:openExternal': ({ url }) => openExternal(url),
  }
}
