import { join } from 'node:path'

/** The skills that come with the application. The build puts them beside the main process. */
export const managedDirectory = join(import.meta.dirname, 'skills')

/** The skill that proves a change. Only a turn that begins with it keeps evidence. */
export const VERIFY_ID = 'verify'

/** What people read of the skills. The files themselves tell agents. */
const descriptions: Readonly<Record<string, Record<'en' | 'es', string>>> = {
  [VERIFY_ID]: {
    en: 'Runs the application and proves that a change works',
    es: 'Ejecuta la aplicación y demuestra que un cambio funciona',
  },
}

export function describeManagedSkill(id: string, language: 'en' | 'es' = 'es'): string | undefined {
  return descriptions[id]?.[language]
}
