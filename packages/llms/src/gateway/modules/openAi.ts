import { createOpenAI } from '@ai-sdk/openai'
import { type ProviderModuleFactory, resolveApiKey } from './providerModule.ts'

export const createOpenAIProvider: ProviderModuleFactory = (settings) => {
  const { baseUrl = 'https://api.openai.com/v1', headers, fetch } = settings
  const options = { baseURL: baseUrl, apiKey: resolveApiKey(settings) ?? '', headers }
  return {
    model: (modelId, hooks) => createOpenAI({ ...options, fetch: hooks?.fetch ?? fetch }).responses(modelId),
  }
}
