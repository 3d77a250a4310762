import { language } from '@loomdesk/ipc/areas/system'
import type { ConfigStore } from '../platform/index.ts'

interface LanguageNeeds {
  config: ConfigStore
  /** As "es-MX". */
  systemLocale: string
}

/** Lets the interface speak the system's language from the first start on. */
export async function chooseFirstLanguage({ config, systemLocale }: LanguageNeeds): Promise<void> {
  if (config.get(language) === undefined) await config.set(language, systemLocale.startsWith('es') ? 'es' : 'en')
}
