import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

const name = z.string().trim().min(1).max(200)
const disabled = z.boolean().optional()

/** An MCP server, as people see and change it. Its variables and headers stay in the settings file. */
export const McpServerEntry = z.discriminatedUnion('transport', [
  z.strictObject({
    name,
    transport: z.literal('stdio'),
    command: z.string().trim().min(1),
    args: z.array(z.string()),
    disabled,
  }),
  z.strictObject({
    name,
    transport: z.enum(['http', 'sse']),
    url: z.url({ protocol: /^https?$/ }),
    disabled,
  }),
])
export type McpServerEntry = z.infer<typeof McpServerEntry>

/** How it stands with the sign-in at a server, and whether agents can use it. */
export interface McpServerStatus {
  serverName: string
  /** Programs on this machine take none. */
  oauthSupported: boolean
  /** Somebody has signed in. */
  oauthConfigured: boolean
  /** Of the last sign-in that has failed. */
  lastError?: string
  /** Milliseconds since the epoch. */
  lastAuthenticatedAt?: number
  problem?: McpServerProblem
}

export type McpServerProblem =
  | { kind: 'not-found'; program: string }
  | { kind: 'sign-in' }
  /** What went wrong when an agent last wanted to use it. */
  | { kind: 'failed'; message: string }

/** A server that people can add with one click. */
export interface McpCatalogEntry {
  id: string
  name: string
  description: string
  license: string
  packageName: string
  version: string
  command: string
  args: string[]
  /** The variables that people may give it. */
  allowedEnv: string[]
  /** What has to be on the machine. */
  requirements: string[]
}

/** Whether the person's Chrome lets programs on this machine connect to it: "closed" when it has to be opened for them. */
export interface ChromeHealth {
  status: 'closed' | 'missing' | 'ready'
}

const ServerInput = z.strictObject({ serverName: z.string().trim().min(1) })

export const mcpChannels = {
  'mcp:list': channel({ permission: LOCAL }, z.void()).answers<McpServerEntry[]>(),
  /** Where people write what the interface does not show. */
  'mcp:settingsFile': channel({ permission: LOCAL }, z.void()).answers<string>(),
  /** Stores all servers. With `readNames`, only those go that the sender had read and no longer lists. */
  'mcp:save': channel(
    { permission: LOCAL },
    z.strictObject({ servers: z.array(McpServerEntry), readNames: z.array(z.string()).optional() }),
  ).answers<void>(),
  'mcp:oauthStatus': channel({ permission: LOCAL }, z.void()).answers<McpServerStatus[]>(),
  /** Opens the server's sign-in page in the browser, and answers when the person has come back from it. */
  'mcp:oauthAuthorize': channel({ permission: LOCAL }, ServerInput).answers<{
    serverName: string
    authorized: boolean
    message: string
  }>(),
  'mcp:catalogList': channel({ permission: LOCAL }, z.void()).answers<readonly McpCatalogEntry[]>(),
  /** Adds the server of a catalogue entry. */
  'mcp:catalogInstall': channel(
    { permission: LOCAL },
    z.strictObject({
      id: z.string(),
      /** The person lets the server connect to their own browser. */
      confirmedAutoConnect: z.boolean().optional(),
    }),
  ).answers<McpServerEntry>(),
  'mcp:chromeHealth': channel({ permission: LOCAL }, z.void()).answers<ChromeHealth>(),
  'mcp:oauthRevoke': channel({ permission: LOCAL }, ServerInput).answers<void>(),
} satisfies ChannelArea<'mcp'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof mcpChannels> {}
}
