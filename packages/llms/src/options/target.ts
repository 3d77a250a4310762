/** The kind of adapter that reads the options of a request. */
export type ProviderOptionsTarget =
  | 'openai'
  | 'anthropic'
  | 'google'
  | 'vertex'
  | 'bedrock'
  | 'mistral'
  | 'claude-code'
  | 'openai-codex'
  | 'opencode'
  | 'gemini-cli'
  | 'antigravity'
  | 'dify'
  | 'sapaicore'
  | 'openai-compatible'

/**
 * Most known ids are their own target, and only `openai-native` and `gemini` are renamed. Any
 * other id, even `openai`, ends up as `openai-compatible`, so a new member of the union also needs
 * a case here to be inferred.
 */
export function inferProviderOptionsTarget(providerId: string): ProviderOptionsTarget {
  switch (providerId) {
    case 'openai-native':
      return 'openai'
    case 'gemini':
      return 'google'
    case 'anthropic':
    case 'google':
    case 'vertex':
    case 'bedrock':
    case 'mistral':
    case 'claude-code':
    case 'openai-codex':
    case 'opencode':
    case 'gemini-cli':
    case 'antigravity':
    case 'dify':
    case 'sapaicore':
      return providerId
    default:
      return 'openai-compatible'
  }
}
