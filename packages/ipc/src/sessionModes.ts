/** What an agent may do, and how often it asks: from reading only to never asking. */
export const SESSION_MODES = ['plan', 'ask', 'auto', 'yolo'] as const
export type SessionMode = (typeof SESSION_MODES)[number]
export const DEFAULT_SESSION_MODE: SessionMode = 'ask'

/** The mode of a new session for which nobody chose one: the provider's, the configured one, then the built-in one. */
export function resolveNewSessionMode(providerMode?: SessionMode, configuredMode?: SessionMode): SessionMode {
  return providerMode ?? configuredMode ?? DEFAULT_SESSION_MODE
}
