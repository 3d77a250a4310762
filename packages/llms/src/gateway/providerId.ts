const ALIASES = new Map([['openai', 'openai-native']])

/** The id under which the engine knows a provider. */
export function normalizeProviderId(providerId: string): string {
  const id = providerId.trim()
  return ALIASES.get(id) ?? id
}
