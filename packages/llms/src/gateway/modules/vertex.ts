import { splitToolImagesMiddleware } from '@loomdesk/engine-shared'
import { wrapLanguageModel } from 'ai'
import { type ProviderModuleFactory, readStringOption, resolveApiKey } from './providerModule.ts'

export const createVertexProvider: ProviderModuleFactory = async (settings) => {
  const [{ createVertex }, { createVertexAnthropic }] = await Promise.all([
    import('@ai-sdk/google-vertex'),
    import('@ai-sdk/google-vertex/anthropic'),
  ])
  const { baseUrl: baseURL, headers, fetch } = settings
  const options = {
    baseURL,
    project: readStringOption(settings, 'project'),
    location: readStringOption(settings, 'location'),
    headers,
  }
  // Without one, the credentials of the Google Cloud project are used, which are the only ones for Claude.
  const apiKey = resolveApiKey(settings) ?? ''
  return {
    model(modelId, hooks) {
      const own = { ...options, fetch: hooks?.fetch ?? fetch }
      if (modelId.startsWith('claude')) return createVertexAnthropic(own)(modelId)
      const model = createVertex({ ...own, apiKey })(modelId)
      // As for the Gemini API: older models refuse a tool result that is nothing but a picture.
      return wrapLanguageModel({ model, middleware: splitToolImagesMiddleware })
    },
  }
}
