/*
 * Joins the text blocks of a message, leaving out blocks of other types.
 */
import type { ProviderMessage } from '@loomdesk/engine-shared'

export function textOf({ content }: ProviderMessage): string {
  if (typeof content === 'string') return content
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('')
}
