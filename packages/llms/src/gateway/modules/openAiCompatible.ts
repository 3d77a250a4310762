import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import { splitToolImagesMiddleware } from '@loomdesk/engine-shared'
import { wrapLanguageModel } from 'ai'
import { type ProviderModuleFactory, resolveApiKey, withVersion } from './providerModule.ts'
import { readReasoningDetails, returnReasoningDetails } from './reasoningDetails.ts'

export const createOpenAICompatibleProvider: ProviderModuleFactory = (settings, { provider }) => {
  const { baseUrl, headers, fetch } = settings
  if (!baseUrl) throw new Error(`The provider "${provider.name}" has no address.`)
  const options = {
    name: provider.id,
    baseURL: baseUrl,
    apiKey: resolveApiKey(settings),
    headers,
    includeUsage: true,
  }
  return {
    model(modelId, hooks) {
      const endpoint = createOpenAICompatible({
        ...options,
        fetch: hooks?.fetch ?? fetch,
        metadataExtractor: hooks?.onReasoningDetails && readReasoningDetails(hooks.onReasoningDetails),
      })
      return wrapLanguageModel({
        model: endpoint.chatModel(modelId),
        middleware: [returnReasoningDetails, splitToolImagesMiddleware],
      })
    },
  }
}

/** For local servers, which people know by an address without a path. */
export const createLocalServerProvider: ProviderModuleFactory = (settings, context) => {
  const { baseUrl } = settings
  return createOpenAICompatibleProvider({ ...settings, baseUrl: baseUrl && withVersion(baseUrl) }, context)
}
