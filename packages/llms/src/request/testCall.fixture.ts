/*
 * Splits one flat object into the two arguments that request-shaping code takes. Fields that
 * describe the provider, config or model are picked out and the rest becomes the request, so both
 * halves start from the same provider and model ids.
 */
import type { GatewayRequest, ProviderCallContext, ProviderManifest } from './index.ts'

/** A request and its context, for tests: what matters is given, the rest is empty. */
export function testCall({
  provider,
  baseUrl,
  family,
  capabilities,
  reasoningDefaultOn,
  effortLevels,
  ...request
}: Partial<GatewayRequest> & {
  provider?: Partial<ProviderManifest>
  baseUrl?: string
  family?: string
  capabilities?: string[]
  reasoningDefaultOn?: boolean
  effortLevels?: string[]
}): [GatewayRequest, ProviderCallContext] {
  // The ids are settled first because the request, the provider and the model below all repeat
  // them.
  const { providerId = 'router', modelId = 'm' } = request
  return [
    { messages: [], ...request, providerId, modelId },
    {
      provider: { id: providerId, name: providerId, defaultModelId: modelId, models: [], ...provider },
      config: { providerId, baseUrl },
      model: {
        id: modelId,
        name: modelId,
        providerId,
        capabilities,
        metadata: { family, reasoningDefaultOn, effortLevels },
      },
    },
  ]
}
