import type { TFunction } from 'i18next'
import { getToolPresenter, readableToolName } from './toolPresenter.ts'

/** What is allowed with a tool, as part of a sentence: "all edits". A tool of somebody else may only have a known name. */
export function nameToolWork(t: TFunction, toolName: string, owner?: string): string {
  const tool = readableToolName(toolName)
  if (owner) return t('approval.covers.toolOf', { tool, owner: owner.replace(/^\w+:/, '') })
  const { covers } = getToolPresenter(toolName)
  const known = typeof covers === 'function' ? covers(toolName) : covers
  return known ? t(known) : t('approval.covers.tool', { tool })
}

/** What is allowed with a tool on some sites alone, as part of a sentence. */
export function nameSiteWork(t: TFunction, toolName: string, sites: string): string {
  // `browser_navigate` only opens sites. They are read with another tool, which needs its own approval.
  return t(toolName === 'browser_navigate' ? 'approval.covers.openSites' : 'approval.covers.sites', { sites })
}
