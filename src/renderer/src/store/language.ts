import { useEffect } from 'react'
import { i18n, setLanguage, type Language } from '../i18n/index.ts'
import { useConfigValue } from './config.ts'

/** The interface speaks the language of the settings as long as a component with this hook is there. */
export function useLanguage(): [language: Language, choose: (language: Language) => void] {
  const [language, setStored] = useConfigValue('language', i18n.language as Language)
  useEffect(() => void setLanguage(language), [language])
  return [language, setStored]
}
