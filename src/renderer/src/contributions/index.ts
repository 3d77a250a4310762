export { CircumstancesContext, useAvailable } from './availability.ts'
export { lazyPiece } from './lazyPiece.tsx'
export { contribute, contributed, type ToolAction, type ToolKind } from './registry.ts'
export { SETTINGS_SECTIONS } from './settingsSections.ts'
