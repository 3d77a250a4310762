export { buildTarvoSystemPrompt } from './systemPrompt.ts'
export { buildWorkspaceMetadata, processWorkspaceInfo } from './workspaceMetadata.ts'
