import { useEffect } from 'react'
import { i18n, languages, setLanguage, type Language } from '../i18n/index.ts'
import { useConfigValue } from './config.ts'

/** The interface speaks the language of the settings as long as a component with this hook is there. */
export function useLanguage(): [language: Language, choose: (language: Language) => void] {
  const [stored, setStored] = useConfigValue<unknown>('language', i18n.language)
  const language = languages.find((known) => known === stored) ?? 'en'
  useEffect(() => void setLanguage(language), [language])
  return [language, setStored]
}
