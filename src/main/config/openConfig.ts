import { basename } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { onDamagedFile } from '@loomdesk/engine-shared/storage'
import type { Setting } from '@loomdesk/ipc'
import { configChannels, damagedFiles, lostSettings, restoredSettings } from '@loomdesk/ipc/areas/config'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config' | 'dataDir' | 'log'> {
  /** Where the desktop keeps its own files. */
  appDataDir?: string | undefined
  /** The settings of all services. An interface reaches no other. */
  listSettings(): readonly Setting[]
}

/** Shows people their settings and lets them choose, and tells every interface what has changed. */
export function openConfig({ config, broadcast, dataDir, appDataDir = dataDir, log, listSettings }: Needs) {
  function find(key: string): Setting {
    const setting = listSettings().find((declared) => declared.key === key)
    if (!setting) throw new Error(`There is no setting "${key}".`)
    // The value may hold secrets, such as the headers of a provider.
    if (setting.changedBy === 'service')
      throw new Error(`The setting "${key}" belongs to a service of the application.`)
    return setting
  }

  async function tellDamage(path: string): Promise<void> {
    // One elsewhere belongs to another world of this process, or to a project.
    if (![dataDir, appDataDir].some((folder) => isPathInside(folder, path))) return
    // Settings and projects say more of theirs, and the window's place is easily chosen again.
    if (/^(config\.json|account\.db|window-state\.json)\./.test(basename(path))) return
    try {
      await config.change(damagedFiles, (paths) => [...new Set([...paths, path])])
    } catch (error) {
      log.error({ err: error, path }, 'The person does not hear of a damaged file')
    }
  }

  const disposers = [config.onChange((keys) => broadcast({ kind: 'config-changed', payload: { keys } }))]
  return {
    settings: [lostSettings, restoredSettings, damagedFiles],
    channels: serve(configChannels, {
      'config:get': ({ key }) => config.get(find(key)),
      'config:set': ({ key, value }) => config.set(find(key), value),
    }),
    async start() {
      const { damage } = config
      if (damage) await config.set(damage.startsAnew ? lostSettings : restoredSettings, damage.preservedPath)
      disposers.push(onDamagedFile((path) => void tellDamage(path)))
    },
    dispose() {
      for (const dispose of disposers) dispose()
    },
  }
}
