import type { JSONObject, SharedV3ProviderOptions } from '@ai-sdk/provider'

/** The name under which the adapter of a provider looks for its options: "my-provider" becomes "myProvider". */
export function toProviderOptionsKey(providerId: string): string {
  return providerId.replaceAll(/[-_]([a-z])/g, (_, letter: string) => letter.toUpperCase())
}

/** Places options where the adapter of a provider finds them, under the provider's id and under the key made from it. */
export function buildProviderAndAliasPatch({
  providerId,
  providerOptionsKey,
  bucketOptions,
}: {
  providerId: string
  providerOptionsKey: string
  bucketOptions: JSONObject
}): SharedV3ProviderOptions {
  const patch: SharedV3ProviderOptions = {}
  // The adapter of this one warns about the id.
  if (providerId !== 'openai-compatible') patch[providerId] = bucketOptions
  if (providerOptionsKey !== providerId && providerOptionsKey !== 'anthropic') patch[providerOptionsKey] = bucketOptions
  return patch
}

/** Places options as `buildProviderAndAliasPatch` does, and also where every adapter for compatible endpoints looks. */
export function buildCompatiblePatch(
  providerId: string,
  providerOptionsKey: string,
  bucketOptions: JSONObject,
): SharedV3ProviderOptions {
  return {
    openaiCompatible: bucketOptions,
    ...buildProviderAndAliasPatch({ providerId, providerOptionsKey, bucketOptions }),
  }
}
