export { filterAvailableTools, filterToolsForConfiguredAgent, scopeAgentTools } from './agentTools.ts'
export { createBuiltinFamilies, createBuiltinToolsList, isSkillsToolEnabledForSession } from './builtinTools.ts'
export type { BrowserExecutors, BrowserLoginInput } from './browserTools.ts'
export type { BuiltinFamily } from './builtinTools.ts'
export { type BackgroundJobExecutors, type BackgroundJobInput, formatJobCommand } from './jobTools.ts'
export type { LspExecutor } from './languageTools.ts'
export type { AskQuestionExecutor, AskQuestionsExecutor, Question } from './questionTools.ts'
export {
  findToolCatalogEntry,
  getCoreBuiltinToolCatalog,
  getToolIndexMetadata,
  resolvePresetFlags,
  validateAuthorizedExternalContribution,
} from './toolCatalog.ts'
export { createDefaultTools, declareBuiltinTool } from './toolFamilies.ts'
export type { ToolIndexDescriptor, ToolPermission } from './toolFamilies.ts'
export { HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY, type HistoryExecutor } from './searchTools.ts'
export type { SecretExecutors } from './secretTools.ts'
export type { SkillsExecutor } from './skillsTool.ts'
export type { ToolExecutors } from './toolExecutors.ts'
export { resolveContextMode, type ToolRoutingRule } from './toolPresets.ts'
