import { i18n } from '../../i18n/index.ts'

/** The errors that the engine's catalogue of tools is known to write. */
const sentences = [
  [/Ambiguous deferred tool "([^"\n]+)" resolves to (.+)\./g, 'tool.errorAmbiguous'],
  [/Ambiguous deferred tool "([^"\n]+)" has duplicate executable names\./g, 'tool.errorDuplicate'],
  [/Deferred tool "([^"\n]+)" is unavailable or disabled\./g, 'tool.errorUnavailable'],
  [/Ambiguous deferred tool "([^"\n]+)" cannot be loaded\./g, 'tool.errorCannotLoad'],
  [/limit must be at most 32; use offset to read the next page\./g, 'tool.errorLimit'],
  [/Too small: expected string to have >=1 characters/g, 'tool.errorEmptyName'],
] as const

/** Puts the known sentences of an error into the person's language. What is not known stays as it is. */
export function translateCatalogError(error: string): string {
  return sentences.reduce(
    (text, [sentence, key]) =>
      text.replace(sentence, (_, tool: string, options: string) => i18n.t(key, { tool, options })),
    error,
  )
}
