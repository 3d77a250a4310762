import { LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'

/** The language of a file, judged by its name. Its parser is fetched with `load`. Nothing for plain text. */
export function findLanguage(path: string): LanguageDescription | undefined {
  const name = path.slice(path.lastIndexOf('/') + 1)
  // Cameras and old systems write names in capitals.
  return (
    LanguageDescription.matchFilename(languages, name) ??
    LanguageDescription.matchFilename(languages, name.toLowerCase()) ??
    undefined
  )
}
