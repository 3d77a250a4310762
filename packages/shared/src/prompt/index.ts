export { buildTarvoSystemPrompt } from './systemPrompt.ts'
export type { SystemPromptOptions } from './systemPrompt.ts'
export { buildWorkspaceMetadata, processWorkspaceInfo } from './workspaceMetadata.ts'
export type { WorkspaceInfo } from './workspaceMetadata.ts'
