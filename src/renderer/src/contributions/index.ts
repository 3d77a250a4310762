export { isAvailable, useAvailable } from './availability.ts'
export { listEndings } from './listEndings.ts'
export { fetchPieces, lazyPiece, lazyView } from './lazyPiece.ts'
export { Part } from './Part.tsx'
export { ProjectItemLine } from './ProjectItemLine.tsx'
export type {
  ListedItem,
  ProjectItem,
  ProjectItemActions,
  ProjectItemKind,
  ProjectItemLineState,
} from './projectItems.ts'
export {
  contribute,
  contributed,
  type ComposerPlace,
  type News,
  type PanelTab,
  type SlashCommand,
  type TurnMenuEntryProps,
  type View,
} from './registry.ts'
export type { BranchLine, BranchLineState, BranchPlace, SidebarBranch } from './sidebarBranches.ts'
export { SessionApproval } from './SessionApproval.tsx'
export { Transcript } from './Transcript.tsx'
export { SETTINGS_SECTIONS } from './settingsSections.ts'
export type { ViewName } from './views.ts'
export {
  CircumstancesContext,
  useWorkbench,
  WorkbenchContext,
  type Circumstances,
  type DialogProps,
  type Workbench,
} from './workbench.ts'
export { useProjectEndings } from './useProjectEndings.ts'
