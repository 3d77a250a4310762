/*
 * Keeps messages in English and Spanish and picks one by the configured language.
 */
import { language } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'

const texts = {
  en: {
    interruptedTool: 'The tool was interrupted before it could answer.',
    hiddenAgent: 'This agent is hidden. Make an agent visible in Providers before sending a message.',
  },
  es: {
    interruptedTool: 'La herramienta se interrumpió antes de poder responder.',
    hiddenAgent: 'Este agente está oculto. Haz visible un agente en Proveedores antes de enviar un mensaje.',
  },
}

/** A text in the language of the settings. */
export function getText(config: ServiceBase['config'], name: keyof typeof texts.en): string {
  // Without a configured language the text is Spanish. `name` is typed by the `en` table, so `es`
  // needs the same keys.
  return texts[config.get(language) ?? 'es'][name]
}
