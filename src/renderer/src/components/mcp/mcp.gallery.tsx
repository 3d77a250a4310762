/*
 * Supplies made-up servers for showing the list and the editor page in the gallery without a
 * backend. The entries and statuses are chosen to bring out different row states, and the handlers
 * do nothing.
 */
import type { McpServerEntry, McpServerStatus } from '@loomdesk/ipc/areas/mcp'
import type { Gallery } from '../../gallery/gallery.ts'
import { readFields } from './mcpFields.ts'
import { McpServerList } from './McpServerList.tsx'
import { McpServerPage } from './McpServerPage.tsx'

const files: McpServerEntry = {
  name: 'files',
  transport: 'stdio',
  command: 'npx',
  args: ['-y', '@modelcontextprotocol/server-filesystem', '/home/ana/projects'],
}
/**
 * Joined with the statuses by name, these show a plain row, a missing program, a sign-in button, a
 * revoke button and a disabled server, in this order.
 */
const servers: McpServerEntry[] = [
  files,
  { name: 'database', transport: 'stdio', command: 'uvx', args: ['mcp-server-sqlite'] },
  { name: 'tracker', transport: 'http', url: 'https://tracker.example/mcp' },
  { name: 'design', transport: 'http', url: 'https://design.example/mcp' },
  { name: 'browser', transport: 'stdio', command: 'npx', args: ['browser-mcp'], disabled: true },
]
/**
 * The common part of the statuses. The design entry sets oauthConfigured after the spread, which
 * is what brings up its revoke button.
 */
const status = { oauthSupported: true, oauthConfigured: false }
const statuses: McpServerStatus[] = [
  { ...status, serverName: 'database', problem: { kind: 'not-found', program: 'uvx' } },
  { ...status, serverName: 'tracker', problem: { kind: 'sign-in' } },
  { ...status, serverName: 'design', oauthConfigured: true },
]
/**
 * Async because onChange, onSave and onRemove must return promises.
 */
const doNothing = async () => {}

/**
 * The page example turns isEnabled off after reading the fields, so it shows edits that differ
 * from the stored server.
 */
export default {
  title: 'MCP servers',
  examples: {
    Servers: (
      <McpServerList
        servers={servers}
        statuses={statuses}
        file="/home/ana/.loomdesk/settings/tarvo_mcp_settings.json"
        onChange={doNothing}
        onOpen={doNothing}
      />
    ),
    'No server yet': <McpServerList servers={[]} statuses={[]} onChange={doNothing} onOpen={doNothing} />,
    'One server': (
      <McpServerPage
        server={files}
        fields={{ ...readFields(files), isEnabled: false }}
        otherNames={[]}
        onChange={doNothing}
        onSave={doNothing}
        onRemove={doNothing}
        onBack={doNothing}
      />
    ),
  },
} satisfies Gallery
