import type { ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { invoke } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'
import { followModels } from './modelOptions.ts'

/** The configured providers. Their models come some time after them, or not at all when an address or a key is wrong. */
export const providerList = new SharedReading<readonly ProviderSummary[]>({
  read: () => invoke('provider:list'),
  follow: followModels,
})
