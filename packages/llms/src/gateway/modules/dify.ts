import type { LanguageModelV3 } from '@ai-sdk/provider'
import { type ProviderModuleFactory, resolveApiKey } from './providerModule.ts'

/** Its "models" are applications that people have built there, each with a key of its own. */
export const createDifyProvider: ProviderModuleFactory = async (settings) => {
  const { createDifyProvider: createKit } = await import('dify-ai-provider')
  const { baseUrl: baseURL, headers, fetch, options } = settings
  const apiKey = resolveApiKey(settings) ?? ''
  return {
    model(modelId, hooks) {
      const kit = createKit({ baseURL, headers, logger: false, ...options, fetch: hooks?.fetch ?? fetch })
      // It speaks the interface's earlier version, which the library translates.
      return kit(modelId, { apiKey }) as unknown as LanguageModelV3
    },
  }
}
