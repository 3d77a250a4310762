/*
 * Gives the scope kind of a design its translated text, through a table with one translation key
 * per kind.
 */
import type { DesignScopeKind } from '@loomdesk/ipc/areas/artifacts'
import type { TFunction } from 'i18next'

const labels = {
  global: 'designs.scopeGlobal',
  folder: 'designs.scopeFolder',
  project: 'designs.scopeProject',
  session: 'designs.scopeSession',
} as const

export const designScopeLabel = (t: TFunction, kind: DesignScopeKind): string => t(labels[kind])
