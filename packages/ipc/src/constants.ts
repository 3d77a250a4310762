/** What an agent may do, and how often it asks: from reading only to never asking. */
export const SESSION_MODES = ['plan', 'ask', 'auto', 'yolo'] as const
export type SessionMode = (typeof SESSION_MODES)[number]
export const DEFAULT_SESSION_MODE: SessionMode = 'ask'

/** The setting with the mode of new sessions. */
export const DEFAULT_MODE_CONFIG_KEY = 'session.defaultMode'
/** The setting with the effort last chosen for each provider. */
export const SESSION_EFFORT_PREFERENCE_KEY = 'session.effortPreference'

/** The mode of a new session for which nobody chose one: the provider's, the configured one, then the built-in one. */
export function resolveNewSessionMode(providerMode?: SessionMode, configuredMode?: SessionMode): SessionMode {
  return providerMode ?? configuredMode ?? DEFAULT_SESSION_MODE
}

/** The kinds of provider that can be configured. */
export const PROVIDER_TYPES = ['anthropic', 'openai', 'openai-compatible', 'ollama', 'lmstudio'] as const
