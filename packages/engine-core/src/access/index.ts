export {
  aggregateDecision,
  createPathJudge,
  decidePathAccess,
  decideToolAccess,
  explainDecision,
  matchingRoot,
} from './decidePathAccess.ts'
export type { PathDecision } from './decidePathAccess.ts'
export { createLinkFollower } from './linkFollower.ts'
export { narrowScopeForProfile } from './narrowScope.ts'
export type { NarrowedScope } from './narrowScope.ts'
export { mergeRuleLayers, parsePathPattern, parsePathRule, parsePathRules } from './pathRules.ts'
export type { PathPattern, PathRuleError } from './pathRules.ts'
export { resolveScope } from './pathScope.ts'
export type {
  AccessAction,
  AccessKind,
  PathRule,
  PathScope,
  ScopeOrigin,
  ScopeProvider,
  ScopeRoot,
} from './pathScope.ts'
export { quickScope } from './quickScope.ts'
export { resolveRealPath } from './realPath.ts'
export {
  extractArtifactAssetTargets,
  extractArtifactDesignsTargets,
  extractArtifactsTargets,
  extractPatchBody,
  extractPatchPaths,
  extractPaths,
  extractToolTargets,
  pathFields,
} from './toolTargets.ts'
export type { ToolTarget, ToolTargets } from './toolTargets.ts'
