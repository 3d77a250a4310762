import { ANALYSIS_SECTIONS } from '@loomdesk/ipc/constants/project'

/** All that the document shows, in its order. */
export const SECTIONS = ['idea', ...ANALYSIS_SECTIONS, 'plans'] as const

export const sectionId = (section: (typeof SECTIONS)[number]) => `project-section-${section}`
