import { localizedError } from '@loomdesk/ipc'
import type { McpCatalogEntry, McpServerEntry } from '@loomdesk/ipc/areas/mcp'

const CHROME_ID = 'chrome-devtools-mcp'

/** The servers that people can add with one click. */
export const MCP_CATALOG: readonly McpCatalogEntry[] = [
  {
    id: CHROME_ID,
    name: 'Chrome DevTools MCP',
    description: 'Official Chrome DevTools MCP server with explicit Chrome consent.',
    license: 'Apache-2.0',
    packageName: 'chrome-devtools-mcp',
    version: '1.1.1',
    command: 'npx',
    args: ['--yes', 'chrome-devtools-mcp@1.1.1'],
    allowedEnv: [],
    requirements: ['Node.js >=20.19', 'Chrome 144+'],
  },
]

/** The server that an entry becomes. One that connects to the person's own browser takes a yes to that. */
export function catalogEntryToMcpConfig(id: string, confirmedAutoConnect = false): McpServerEntry {
  const entry = MCP_CATALOG.find((one) => one.id === id)
  if (!entry) throw new Error(`MCP catalog entry not found: ${id}`)
  const isChrome = id === CHROME_ID
  if (isChrome && !confirmedAutoConnect) {
    throw localizedError('Chrome DevTools MCP necesita confirmar la conexión automática', 'mcp.confirmAutoConnect')
  }
  const { command, args } = entry
  return { name: id, transport: 'stdio', command, args: isChrome ? [...args, '--autoConnect'] : args }
}
