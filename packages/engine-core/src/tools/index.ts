export { filterAvailableTools, filterToolsForConfiguredAgent, scopeAgentTools } from './agentTools.ts'
export type { AgentScopeRequest, ConfiguredAgentTools } from './agentTools.ts'
export { createBuiltinTools, createBuiltinToolsList } from './builtinTools.ts'
export type { BuiltinToolsListRequest, BuiltinToolsOptions } from './builtinTools.ts'
export { APPLY_PATCH_TOOL_DESC, createApplyPatchTool, createEditorTool, getEditorSizeError } from './editingTools.ts'
export { createWorkspaceLspTool, createWorkspaceNotebookTool } from './languageTools.ts'
export type { LspExecutor, NotebookExecutor, NotebookInput, WorkspaceLspInput } from './languageTools.ts'
export { createAskQuestionsTool, createAskQuestionTool } from './questionTools.ts'
export type { AskQuestionExecutor, AskQuestionsExecutor, Question } from './questionTools.ts'
export { createReadFilesTool } from './readFiles.ts'
export { createRunCommandsTool, RunCommandsInputSchema } from './runCommands.ts'
export {
  createGlobTool,
  createSearchHistoryTool,
  createSearchTool,
  HANDOFF_PREVIOUS_SESSIONS_METADATA_KEY,
} from './searchTools.ts'
export type { HistoryExecutor } from './searchTools.ts'
export { createSubmitAndExitTool } from './submitTool.ts'
export type { SubmitExecutor } from './submitTool.ts'
export {
  findToolCatalogEntry,
  getBuiltinToolFactoryDescriptors,
  getCoreBuiltinToolCatalog,
  getToolIndexMetadata,
  resolvePresetFlags,
  scoreToolDiscovery,
} from './toolCatalog.ts'
export type {
  ExternalToolContribution,
  ToolCatalogContext,
  ToolCatalogEntry,
  ToolIndexMetadata,
  ToolSource,
} from './toolCatalog.ts'
export type { ToolConfiguration, ToolFlag, ToolFlags } from './toolConfiguration.ts'
export type { ToolExecutors } from './toolExecutors.ts'
export { createDefaultTools } from './toolFamilies.ts'
export type { ToolFamily, ToolIndexDescriptor, ToolPermission } from './toolFamilies.ts'
export type { ToolOperationResult } from './toolOperation.ts'
export {
  DEFAULT_MODEL_TOOL_ROUTING_RULES,
  resolveContextMode,
  resolveToolRoutingConfig,
  ToolPresets,
} from './toolPresets.ts'
export type { ToolMode, ToolRoutingRule } from './toolPresets.ts'
