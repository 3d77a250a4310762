import type { DocumentBlock, Project } from '@loomdesk/ipc/areas/project'
import { ANALYSIS_SECTIONS } from '@loomdesk/ipc/constants/project'

type ProjectDocument = Project['document']

/** What people write in the document itself. */
export const WRITTEN_SECTIONS = ['idea', ...ANALYSIS_SECTIONS] as const
export type WrittenSection = (typeof WRITTEN_SECTIONS)[number]

export function readSection({ idea, analysis }: ProjectDocument, section: WrittenSection): readonly DocumentBlock[] {
  if (section !== 'idea') return analysis[section] ?? []
  return idea.text.trim() ? [{ id: 'idea', text: idea.text }] : []
}

export function replaceSection(
  document: ProjectDocument,
  section: WrittenSection,
  blocks: DocumentBlock[],
): ProjectDocument {
  if (section !== 'idea') return { ...document, analysis: { ...document.analysis, [section]: blocks } }
  const text = blocks.map((block) => block.text).join('\n\n')
  return { ...document, idea: { text, writtenAt: new Date().toISOString() } }
}

/** All that the document shows, in its order. */
export const SECTIONS = [...WRITTEN_SECTIONS, 'plans', 'flowboards', 'contributions'] as const
export type Section = (typeof SECTIONS)[number]

/** A section with this id takes the focus when the person goes to it. */
export const sectionId = (section: Section) => `project-section-${section}`
