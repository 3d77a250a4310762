export { createMcpClientFactory } from './mcpClient.ts'
export type { McpClientFactory } from './mcpClient.ts'
export { McpManager } from './mcpManager.ts'
export { resolveMcpSettingsPath } from './mcpSettingsPath.ts'
export { createMcpOutputReadTool } from './mcpOutput.ts'
export { createMcpTools } from './mcpTools.ts'
export { authorizeMcpServerOAuth, listMcpServerOAuthStatuses, revokeMcpServerOAuth } from './oauth.ts'
export { type McpSecretStore, toMcpSecretKey } from './oauthSecrets.ts'
export { createMcpResourceTools } from './resourceTools.ts'
export { SessionServers } from './sessionServers.ts'
export {
  isMcpServerAllowed,
  parseMcpSettings,
  resolveMcpServerRegistrations,
  updateMcpSettingsFile,
} from './settingsFile.ts'
export type { McpServerPolicy, McpServerRegistration, McpSettings } from './settingsFile.ts'
export { findMcpProgram } from './stdioTransport.ts'
export { SignInMissingError } from './urlTransport.ts'
