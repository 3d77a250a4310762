export { buildTarvoSystemPrompt } from './systemPrompt.ts'
export { buildWorkspaceMetadata, processWorkspaceInfo, type WorkspaceInfo } from './workspaceMetadata.ts'
