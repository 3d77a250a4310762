import type { ParseKeys } from 'i18next'
import { i18n } from '../../i18n/index.ts'

/** How people call the phase of a project or a plan. One that only a newer service knows stands as it is. */
export function namePhase(of: 'projectDocument.phase' | 'project.planPhase', phase: string): string {
  const key = `${of}.${phase}`
  return i18n.exists(key) ? i18n.t(key as ParseKeys) : phase
}
