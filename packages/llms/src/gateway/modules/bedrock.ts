import { type ProviderModuleFactory, readStringOption, resolveApiKey } from './providerModule.ts'

export const createBedrockProvider: ProviderModuleFactory = async (settings) => {
  const { createAmazonBedrock } = await import('@ai-sdk/amazon-bedrock')
  const { baseUrl, headers, fetch } = settings
  const options = {
    baseURL: baseUrl ?? readStringOption(settings, 'endpoint'),
    // Without one, each request is signed with the other credentials.
    apiKey: resolveApiKey(settings) ?? '',
    region: readStringOption(settings, 'region'),
    accessKeyId: readStringOption(settings, 'accessKeyId'),
    secretAccessKey: readStringOption(settings, 'secretAccessKey'),
    sessionToken: readStringOption(settings, 'sessionToken'),
    headers,
  }
  return {
    model: (modelId, hooks) => createAmazonBedrock({ ...options, fetch: hooks?.fetch ?? fetch })(modelId),
  }
}
