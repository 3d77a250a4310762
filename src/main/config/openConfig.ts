import type { Setting } from '@loomdesk/ipc'
import { configChannels, lostSettings, restoredSettings } from '@loomdesk/ipc/areas/config'
import { serve } from '../ipc/index.ts'
import type { ServiceBase } from '../service/index.ts'

interface Needs extends Pick<ServiceBase, 'broadcast' | 'config'> {
  /** The settings of all services. An interface reaches no other. */
  listSettings(): readonly Setting[]
}

/** Shows people their settings and lets them choose, and tells every interface what has changed. */
export function openConfig({ config, broadcast, listSettings }: Needs) {
  function find(key: string): Setting {
    const setting = listSettings().find((declared) => declared.key === key)
    if (!setting) throw new Error(`There is no setting "${key}".`)
    // It may hold what nobody should see, such as the headers of a provider.
    if (setting.changedBy === 'service')
      throw new Error(`The setting "${key}" belongs to a service of the application.`)
    return setting
  }

  return {
    settings: [lostSettings, restoredSettings],
    channels: serve(configChannels, {
      'config:get': ({ key }) => config.get(find(key)),
      'config:set': ({ key, value }) => config.set(find(key), value),
    }),
    async start() {
      const { damage } = config
      if (damage) await config.set(damage.startsAnew ? lostSettings : restoredSettings, damage.preservedPath)
    },
    dispose: config.onChange((keys) => broadcast({ kind: 'config-changed', payload: { keys } })),
  }
}
