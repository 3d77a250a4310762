/*
 * Wires one `Continuations` service to both of its uses: the session module that adds earlier
 * sessions to a config, and the handlers behind the continuation channels. Both hold the same
 * instance. `dataDir` serves here to place the session files, and the other needs pass to the
 * service as they are.
 */
import { join } from 'node:path'
import { SessionFiles } from '@loomdesk/engine-core/artifacts'
import { HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY } from '@loomdesk/engine-core/tools'
import { continuationChannels } from '@loomdesk/ipc/areas/continuation'
import { serve } from '../ipc/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionManager, SessionModule } from '../sessions/index.ts'
import { Continuations } from './continuations.ts'

interface Needs extends Pick<ServiceBase, 'dataDir'> {
  sessions: SessionManager
  providers: ProviderStore
}

/** Opens what lets a session go on where another one is. */
export function openContinuations({ dataDir, ...needs }: Needs) {
  const service = new Continuations({ ...needs, files: new SessionFiles(join(dataDir, 'sessions')) })
  const sessionModule: SessionModule = {
    extendConfig(sessionId, config) {
      const earlier = service.listEarlier(sessionId)
      // Without earlier sessions the config goes back as the same object, and no empty list is put
      // under the key.
      if (earlier.length === 0) return config
      // Builds new objects and leaves the given config as it was. The key comes last, so this list
      // replaces one that the metadata already held.
      const toolContextMetadata = {
        ...config.toolContextMetadata,
        [HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY]: earlier,
      }
      return { ...config, toolContextMetadata }
    },
  }
  return {
    service,
    sessionModule,
    channels: serve(continuationChannels, {
      'session:fork': (request) => service.fork(request),
      'session:transition': (request) => service.transition(request),
      'session:handOff': (request) => service.handOff(request),
      'session:detachHandoff': ({ sessionId }) => service.detach(sessionId),
    }),
  }
}
