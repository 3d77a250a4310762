/*
 * Builds models on the Mistral adapter, which is loaded when a provider is created. Address, key
 * and headers are fixed then, but each `model` call makes a new adapter, because a request may
 * bring its own `fetch`.
 */
import { splitToolImagesMiddleware } from '@loomdesk/engine-shared'
import { wrapLanguageModel } from 'ai'
import { type ProviderModuleFactory, resolveApiKey } from './providerModule.ts'

export const createMistralProvider: ProviderModuleFactory = async (settings) => {
  const { createMistral } = await import('@ai-sdk/mistral')
  const { baseUrl: baseURL, headers, fetch } = settings
  const options = { baseURL, apiKey: resolveApiKey(settings) ?? '', headers }
  return {
    model: (modelId, hooks) =>
      wrapLanguageModel({
        model: createMistral({ ...options, fetch: hooks?.fetch ?? fetch })(modelId),
        // A tool's message holds one text there.
        middleware: splitToolImagesMiddleware,
      }),
  }
}
