interface LanguageNeeds {
  getConfig(key: string): unknown
  setConfig(key: string, value: unknown): Promise<void>
  /** As "es-MX". */
  systemLocale: string
}

/** Lets the interface speak the system's language from the first start on. */
export async function chooseFirstLanguage({ getConfig, setConfig, systemLocale }: LanguageNeeds): Promise<void> {
  if (getConfig('language') === undefined) await setConfig('language', systemLocale.startsWith('es') ? 'es' : 'en')
}
