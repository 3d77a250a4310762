import type { ProviderMessage } from '@loomdesk/engine-shared'

/**
 * Whether the message comes from a person, or from the application in a person's place. Results of tools and what is written
 * for the agent alone are user messages, too, but a conversation cannot be cut there.
 */
export function opensTurn({ role, content, metadata }: ProviderMessage): boolean {
  if (role !== 'user' || metadata?.internal) return false
  if (metadata?.kind !== undefined && metadata.kind !== 'application') return false
  return typeof content === 'string' || content.some(({ type }) => type !== 'tool_result')
}
