import type { TFunction } from 'i18next'
import { getToolPresenter, readableToolName } from './toolPresenter.ts'

/** What is allowed with a tool, as part of a sentence: "all edits". A tool of somebody else may only have a known name. */
export function nameToolWork(t: TFunction, toolName: string, owner?: string): string {
  const { category } = getToolPresenter(toolName)
  const tool = readableToolName(toolName)
  const isKnown = category === 'read' || category === 'search' || category === 'edit' || category === 'web'
  if (isKnown && !owner) return t(`approval.covers.${category}`)
  return owner
    ? t('approval.covers.toolOf', { tool, owner: owner.replace(/^\w+:/, '') })
    : t('approval.covers.tool', { tool })
}
