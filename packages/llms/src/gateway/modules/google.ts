import { splitToolImagesMiddleware } from '@loomdesk/engine-shared'
import { wrapLanguageModel } from 'ai'
import { type ProviderModuleFactory, resolveApiKey, withVersion } from './providerModule.ts'

export const createGoogleProvider: ProviderModuleFactory = async (settings) => {
  const { createGoogleGenerativeAI } = await import('@ai-sdk/google')
  const { baseUrl = 'https://generativelanguage.googleapis.com', headers, fetch } = settings
  // The first version knows neither tools nor system prompts.
  const baseURL = withVersion(baseUrl.replace(/\/v1\/*$/, ''), 'v1beta')
  const options = { baseURL, apiKey: resolveApiKey(settings) ?? '', headers }
  return {
    model: (modelId, hooks) =>
      wrapLanguageModel({
        model: createGoogleGenerativeAI({ ...options, fetch: hooks?.fetch ?? fetch })(modelId),
        // Older models refuse a call whose whole result is a picture.
        middleware: splitToolImagesMiddleware,
      }),
  }
}
