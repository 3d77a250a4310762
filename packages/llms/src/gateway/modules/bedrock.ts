import { type ProviderModuleFactory, readStringOption, resolveApiKey } from './providerModule.ts'

export const createBedrockProvider: ProviderModuleFactory = async (settings) => {
  const { createAmazonBedrock } = await import('@ai-sdk/amazon-bedrock')
  const { baseUrl, headers, fetch } = settings
  const accessKeyId = readStringOption(settings, 'accessKeyId')
  const profile = accessKeyId === undefined ? readStringOption(settings, 'profile') : undefined
  const options = {
    baseURL: baseUrl ?? readStringOption(settings, 'endpoint'),
    // Without one, each request is signed with the other credentials.
    apiKey: resolveApiKey(settings) ?? '',
    region: readStringOption(settings, 'region'),
    accessKeyId,
    secretAccessKey: readStringOption(settings, 'secretAccessKey'),
    sessionToken: readStringOption(settings, 'sessionToken'),
    credentialProvider: profile === undefined ? undefined : await openProfile(profile),
    headers,
  }
  return {
    model: (modelId, hooks) => createAmazonBedrock({ ...options, fetch: hooks?.fetch ?? fetch })(modelId),
  }
}

/** The credentials of a person's AWS configuration, under the name that they have there. */
async function openProfile(profile: string) {
  const { fromIni } = await import('@aws-sdk/credential-provider-ini')
  return fromIni({ profile })
}
