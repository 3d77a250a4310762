import { i18n } from '../../i18n/index.ts'

/** How people call the phase of a project or a plan. One that only a newer service knows stands as it is. */
export function namePhase(of: 'projectDocument.phase' | 'project.planPhase', phase: string): string {
  return i18n.t(`${of}.${phase}`, { defaultValue: phase })
}
