import { i18n, languages } from '../../i18n/index.ts'

const usualNames = [
  // The name in the catalogue.
  'OpenAI-compatible endpoint',
  ...languages.map((language) => i18n.getFixedT(language)('settings.customProvider')),
]

/** The name of a provider as it is shown: one that nobody chose speaks the language of the interface. */
export function nameProvider(name: string): string {
  return usualNames.includes(name) ? i18n.t('settings.customProvider') : name
}
