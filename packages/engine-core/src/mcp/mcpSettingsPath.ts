import { join, resolve } from 'node:path'

/** Where the list of MCP servers lies. Asked each time, since the variable may change. */
export function resolveMcpSettingsPath({ dataDir }: { dataDir: string }): string {
  const chosen = process.env.TARVO_MCP_SETTINGS_PATH
  return chosen ? resolve(chosen) : join(dataDir, 'settings', 'tarvo_mcp_settings.json')
}
