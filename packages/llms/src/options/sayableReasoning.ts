import type { ProviderConfig, ReasoningRequest } from '@loomdesk/engine-shared'
import { BUILTIN_PROVIDER_MAP } from '../providers/index.ts'
import type { ProviderCallContext } from '../request/index.ts'
import { composeAiSdkProviderOptions } from './compose.ts'

/** How much a model can be told to think. */
interface ReasoningChoices {
  effortLevels: string[]
  canDisableThinking: boolean
}

/** The pickers ask for all models each time, which may be thousands. */
const known = new Map<string, ReasoningChoices>()

/** Leaves out of a model's choices what no request can say to it at this service. There is nothing to offer then. */
export function findSayableReasoning(config: ProviderConfig, choices: ReasoningChoices): ReasoningChoices {
  const { providerId, routingProviderId, baseUrl, modelId } = config
  const key = JSON.stringify([providerId, routingProviderId, baseUrl, modelId, choices])
  const found = known.get(key) ?? tryChoices(config, choices)
  known.set(key, found)
  return found
}

function tryChoices(
  { providerId, routingProviderId, baseUrl, modelId = '' }: ProviderConfig,
  { effortLevels, canDisableThinking }: ReasoningChoices,
): ReasoningChoices {
  const provider = BUILTIN_PROVIDER_MAP.get(routingProviderId ?? providerId)?.manifest
  const context: ProviderCallContext = {
    provider: provider ?? { id: providerId, name: providerId, defaultModelId: modelId, models: [] },
    config: { providerId, routingProviderId, baseUrl },
    // The lowest of the other levels is still thinking.
    model: {
      id: modelId,
      name: modelId,
      providerId,
      metadata: { effortLevels: effortLevels.filter((level) => level === 'none') },
    },
  }
  const describe = (reasoning?: ReasoningRequest) => {
    // Some levels are translated into a share of the output limit.
    const request = { providerId, modelId, messages: [], maxTokens: 64_000, reasoning }
    return JSON.stringify(composeAiSdkProviderOptions(request, context))
  }
  const thinking = describe({ enabled: true })
  return {
    effortLevels: effortLevels.filter((effort) => describe({ enabled: true, effort }) !== thinking),
    canDisableThinking: canDisableThinking && describe({ enabled: false }) !== describe(),
  }
}
