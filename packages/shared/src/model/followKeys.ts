import type { ApiKeyResolver } from './providerConfig.ts'

/** Remembers the key of the last request, which the provider may refuse. */
export function followKeys(resolveKey: ApiKeyResolver) {
  let lastKey: string | undefined
  const resolve: ApiKeyResolver = async (refusedKey) => (lastKey = await resolveKey(refusedKey))
  return { resolve, renew: () => resolve(lastKey) }
}
