import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'
import { invoke } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

/** The servers that people have added, with how each one stands and the file that they are written down in. */
export const mcpServers = new SharedReading({
  async read() {
    const [file, servers] = await Promise.all([invoke('mcp:settingsFile'), invoke('mcp:list')])
    // A stored sign-in that cannot be decrypted hides no server.
    const statuses = await invoke('mcp:oauthStatus').catch(() => [])
    return { file, servers, statuses }
  },
  // Agents find out about them, and other programs write the file. It is read again each time somebody looks.
  follow: () => () => {},
})

/** Stores the list. What somebody else has added meanwhile stays. */
export async function saveServers(read: readonly McpServerEntry[], servers: McpServerEntry[]): Promise<void> {
  await invoke('mcp:save', { servers, readNames: read.map(({ name }) => name) })
  await mcpServers.reload()
}
