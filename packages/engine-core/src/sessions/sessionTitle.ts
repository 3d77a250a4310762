import { formatDisplayUserInput } from '@loomdesk/engine-shared'
import type { SessionMetadata } from './types.ts'

const MAX_DERIVED_LENGTH = 50

/** The title on one line. Undefined for a blank one. */
export function normalizeTitle(title: unknown): string | undefined {
  if (typeof title !== 'string') return undefined
  return title.replaceAll(/\s+/g, ' ').trim() || undefined
}

/** The beginning of what the person wrote. */
export function deriveTitleFromPrompt(prompt: string | null | undefined): string | undefined {
  const [firstLine] = formatDisplayUserInput(prompt ?? undefined).split('\n', 1)
  const title = normalizeTitle(firstLine)
  const characters = Array.from(title ?? '')
  return characters.length > MAX_DERIVED_LENGTH ? `${characters.slice(0, MAX_DERIVED_LENGTH - 1).join('')}…` : title
}

/** A copy with the given title or, when it is blank, without one. Metadata that holds nothing is none. */
export function withTitle(metadata: SessionMetadata | null | undefined, title: unknown): SessionMetadata | undefined {
  const { title: _, ...rest } = metadata ?? {}
  const normalized = normalizeTitle(title)
  const result = normalized === undefined ? rest : { ...rest, title: normalized }
  return Object.keys(result).length > 0 ? result : undefined
}
