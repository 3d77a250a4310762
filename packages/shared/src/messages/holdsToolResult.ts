/*
 * Tells whether a provider message has at least one tool result among its blocks; plain text never
 * does.
 */
import type { ProviderMessage } from './providerMessage.ts'

export function holdsToolResult({ content }: ProviderMessage): boolean {
  return typeof content !== 'string' && content.some(({ type }) => type === 'tool_result')
}
