import { createAnthropic } from '@ai-sdk/anthropic'
import { defaultSettingsMiddleware, wrapLanguageModel } from 'ai'
import { type ProviderModuleFactory, resolveApiKey, withVersion } from './providerModule.ts'

/** Arguments that are checked before they are sent are more often whole, and not every proxy knows the other way. */
const wholeToolInputs = defaultSettingsMiddleware({
  settings: { providerOptions: { anthropic: { toolStreaming: false } } },
})

export const createAnthropicProvider: ProviderModuleFactory = (settings) => {
  const { baseUrl = 'https://api.anthropic.com', headers, fetch } = settings
  // Without a key the adapter looks for one itself, so it gets an empty one: a proxy may need none.
  const options = { baseURL: withVersion(baseUrl), apiKey: resolveApiKey(settings) ?? '', headers }
  return {
    model: (modelId, hooks) =>
      wrapLanguageModel({
        model: createAnthropic({ ...options, fetch: hooks?.fetch ?? fetch }).languageModel(modelId),
        middleware: wholeToolInputs,
      }),
  }
}
