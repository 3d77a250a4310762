import type { ProviderConfig } from '@loomdesk/engine-shared'
import { BUILTIN_PROVIDER_MAP } from '../providers/index.ts'
import type { ProviderCallContext } from '../request/index.ts'
import { composeAiSdkProviderOptions } from './compose.ts'

/**
 * Whether a request can say that the model shall not think. Where it cannot, there is nothing to offer. `effortLevels` are
 * those that the model is known to take.
 */
export function canSwitchThinkingOff(
  { providerId, routingProviderId, baseUrl, modelId = '' }: ProviderConfig,
  effortLevels: readonly string[] = [],
): boolean {
  const provider = BUILTIN_PROVIDER_MAP.get(routingProviderId ?? providerId)?.manifest
  // The lowest of the others is still thinking.
  const off = effortLevels.filter((level) => level === 'none')
  const context: ProviderCallContext = {
    provider: provider ?? { id: providerId, name: providerId, defaultModelId: modelId, models: [] },
    config: { providerId, routingProviderId, baseUrl },
    model: { id: modelId, name: modelId, providerId, metadata: { effortLevels: off } },
  }
  const describe = (reasoning?: { enabled: boolean }) =>
    JSON.stringify(composeAiSdkProviderOptions({ providerId, modelId, messages: [], reasoning }, context))
  return describe({ enabled: false }) !== describe()
}
