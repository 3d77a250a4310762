export { resolveMcpSettingsPath } from './mcpSettingsPath.ts'
export { openMcp } from './openMcp.ts'
