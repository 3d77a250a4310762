import { ANALYSIS_SECTIONS } from '@loomdesk/ipc/constants/project'

/** All that the document shows, in its order. */
export const SECTIONS = ['idea', ...ANALYSIS_SECTIONS, 'plans', 'contributions'] as const
export type Section = (typeof SECTIONS)[number]

/** A section with this id takes the focus when the person goes to it. */
export const sectionId = (section: Section) => `project-section-${section}`
