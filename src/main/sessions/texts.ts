import { language } from '@loomdesk/ipc/areas/system'
import type { ServiceBase } from '../service/index.ts'

const texts = {
  en: {
    interruptedTool: 'The tool was interrupted before it could answer.',
    hiddenAgent: 'This agent is hidden. Make an agent visible in Providers before sending a message.',
    noVision:
      'This model takes no images, and there is no auxiliary agent with vision. Choose a model that takes images.',
  },
  es: {
    interruptedTool: 'La herramienta se interrumpió antes de poder responder.',
    hiddenAgent: 'Este agente está oculto. Haz visible un agente en Proveedores antes de enviar un mensaje.',
    noVision:
      'Este modelo no admite imágenes y no hay un agente auxiliar con visión. Elige un modelo que admita imágenes.',
  },
}

/** A text in the language of the settings. */
export function getText(config: ServiceBase['config'], name: keyof typeof texts.en): string {
  return texts[config.get(language) ?? 'es'][name]
}
