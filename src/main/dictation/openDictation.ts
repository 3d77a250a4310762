/*
 * Connects one DictationService to the provider store and to the channels that the interface
 * calls. Closing it aborts a transcription that is still running.
 */
import { dictationChannels, dictationProvider } from '@loomdesk/ipc/areas/dictation'
import { serve } from '../ipc/index.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { ServiceBase } from '../service/index.ts'
import { DictationService } from './dictationService.ts'

interface Needs extends Pick<ServiceBase, 'log'> {
  providers: ProviderStore
}

/** Opens what writes down speech. */
export function openDictation({ log, providers }: Needs) {
  // The store is passed as lookups, not values, so a changed address or key counts from the next
  // request on.
  const service = new DictationService({
    provider: (id) => providers.getProviderRecord(id),
    apiKey: (id) => providers.getProviderApiKey(id),
    log,
  })
  const channels = serve(dictationChannels, {
    'dictation:status': ({ providerId }) => service.status(providerId),
    'dictation:transcribe': (input) => service.transcribe(input),
    'dictation:cancel': ({ requestId }) => ({ cancelled: service.cancel(requestId) }),
  })
  return { settings: [dictationProvider], channels, dispose: () => service.dispose() }
}
