import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'
import { invoke } from '../../ipc/index.ts'
import { onReturn, SharedReading } from '../../store/index.ts'

/** The servers that people have added, and the file that they are written down in. */
export const mcpServers = new SharedReading({
  async read() {
    const [file, servers] = await Promise.all([invoke('mcp:settingsFile'), invoke('mcp:list')])
    return { file, servers }
  },
  // Other programs write the file, too.
  follow: onReturn,
})

/** How each of them stands. That may take a while, since some are asked for it. */
export const mcpStatuses = new SharedReading({ read: () => invoke('mcp:oauthStatus') })

export async function reloadServers(): Promise<void> {
  await mcpServers.reload()
  void mcpStatuses.reload()
}

/** Stores the list. What somebody else has added meanwhile stays. */
export async function saveServers(read: readonly McpServerEntry[], servers: McpServerEntry[]): Promise<void> {
  await invoke('mcp:save', { servers, readNames: read.map(({ name }) => name) })
  await reloadServers()
}
