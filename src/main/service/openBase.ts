/*
 * Builds the base that services share: it takes over the given place, adds the settings from
 * `config.json` and the events, and defaults to the system clock.
 */
import { join } from 'node:path'
import { createEvents } from '../ipc/index.ts'
import { ConfigStore } from '../platform/index.ts'
import type { ServiceBase } from './service.ts'

type Place = Pick<ServiceBase, 'dataDir' | 'homeDir' | 'host' | 'log'> & Partial<Pick<ServiceBase, 'now'>>

/** Opens what the services of one application have in common. */
export function openBase({ now = Date.now, ...place }: Place): ServiceBase {
  return {
    ...place,
    now,
    config: new ConfigStore(join(place.dataDir, 'config.json')),
    ...createEvents(place),
  }
}
