import { createInstance } from 'i18next'
import { useSyncExternalStore } from 'react'

/**
 * All texts of the interface, which make the keys that `t` accepts. Each area adds its own in a `<area>.texts.ts` beside
 * its components, where this page finds it; `common.texts.ts` is the example. A group belongs to one file.
 * @public
 */
export interface Texts {}

declare module 'i18next' {
  interface CustomTypeOptions {
    defaultNS: 'translation'
    resources: { translation: Texts }
  }
}

/** What a `*.texts.ts` file exports as its default. */
type AreaTexts = Record<Language, object>

export const languages = ['en', 'es'] as const
export type Language = (typeof languages)[number]

const files = import.meta.glob<AreaTexts>('../**/*.texts.ts', { eager: true, import: 'default' })

/** For texts outside components: `i18n.t`, `i18n.language`, and `i18n.getFixedT` for one language whatever is shown. */
export const i18n = createInstance()

void i18n.init({
  lng: 'en',
  // One language never fills the gaps of the other: both have the same keys.
  fallbackLng: false,
  supportedLngs: languages,
  initAsync: false,
  interpolation: { escapeValue: false },
  resources: { en: { translation: joinTexts('en') }, es: { translation: joinTexts('es') } },
})

/** Joins all texts of a language into one bundle: with each further bundle, i18next copies all that it has already. */
function joinTexts(language: Language): object {
  return Object.assign({}, ...Object.values(files).map((texts) => texts[language])) as object
}

let shown = i18n.getFixedT('en')

/** The texts in the language that is shown. Whatever uses them is drawn again when that is another one. */
export function useTranslation() {
  return { t: useSyncExternalStore(followLanguage, () => shown) }
}

function followLanguage(onChange: () => void): () => void {
  i18n.on('languageChanged', onChange)
  return () => i18n.off('languageChanged', onChange)
}

/** Shows the whole interface in another language, at once. */
export async function setLanguage(language: Language): Promise<void> {
  shown = i18n.getFixedT(language)
  await i18n.changeLanguage(language)
  document.documentElement.lang = language
}
