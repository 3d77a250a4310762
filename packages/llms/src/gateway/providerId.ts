const ALIASES: Readonly<Record<string, string>> = { openai: 'openai-native' }

/** The id under which the engine knows a provider. */
export function normalizeProviderId(providerId: string): string {
  const id = providerId.trim()
  return ALIASES[id] ?? id
}
