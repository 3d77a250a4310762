export {
  aggregateDecision,
  createPathJudge,
  decidePathAccess,
  decideToolAccess,
  explainDecision,
  matchingRoot,
  openPaths,
} from './decidePathAccess.ts'
export type { PathDecision } from './decidePathAccess.ts'
export { createLinkFollower } from './linkFollower.ts'
export { narrowScopeForProfile } from './narrowScope.ts'
export { mergeRuleLayers, parsePathPattern, parsePathRules } from './pathRules.ts'
export { resolveScope } from './pathScope.ts'
export type { AccessAction, AccessKind, PathRule, PathScope, ScopeProvider, ScopeRoot } from './pathScope.ts'
export { quickScope } from './quickScope.ts'
export { resolveRealPath } from './realPath.ts'
export { isNamed } from './ruleFinder.ts'
export { findFileTargets, findFolderTarget, findPatchTargets, pathFields } from './toolTargets.ts'
