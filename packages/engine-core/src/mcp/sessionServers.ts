import { type CoreSessionEvent, type EngineLogger, leveledLog } from '@loomdesk/engine-shared'
import type { ToolArtifactStore } from '../artifacts/index.ts'
import type { LateToolFamily } from '../tool-index/index.ts'
import { McpManager } from './mcpManager.ts'
import { createMcpOutputReadTool } from './mcpOutput.ts'
import { createMcpTools } from './mcpTools.ts'
import { createMcpResourceTools } from './resourceTools.ts'
import {
  isMcpServerAllowed,
  type McpServerPolicy,
  type McpServerRegistration,
  resolveMcpServerRegistrations,
} from './settingsFile.ts'

/** After that, the turn's first request is on its way, and nobody waits for this process. */
const REQUEST_MS = 250

type ManagerNeeds = ConstructorParameters<typeof McpManager>[0]

interface Needs extends ManagerNeeds {
  artifactStore: ToolArtifactStore
  logger?: EngineLogger | undefined
  getSettingsPath(): string
  /** Which servers a session may use. Throws when nobody knows. */
  readPolicy(sessionId: string): McpServerPolicy
}

interface SessionState {
  manager: McpManager
  isWorking: boolean
  /** As the settings had them when they could be read last. */
  servers: McpServerRegistration[]
  /** Why the servers could not be read. */
  problem?: unknown
}

/** Gives each session servers of its own, so that none sees what another one does there, such as in a browser. */
export class SessionServers {
  readonly #needs: Needs
  readonly #sessions = new Map<string, SessionState>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** Call it with each event of a session, so that its servers start with its turns. */
  follow(sessionId: string, event: CoreSessionEvent): void {
    if (event.type !== 'status') return
    const isWorking = event.payload.status === 'running'
    const session = isWorking ? this.#open(sessionId) : this.#sessions.get(sessionId)
    if (!session) return
    session.isWorking = isWorking
    if (isWorking) setTimeout(() => session.manager.startBackgroundConnections(), REQUEST_MS)
  }

  listFamilies(sessionId: string): LateToolFamily[] {
    const { artifactStore, logger } = this.#needs
    const { manager: provider, problem } = this.#open(sessionId)
    const category = 'integration'
    const servers = provider.listServers().filter(({ disabled }) => !disabled)
    const families = servers.map(({ name: serverName }): LateToolFamily => {
      const listTools = () => createMcpTools({ provider, serverName, artifactStore, logger })
      return { identity: `mcp:${serverName}`, category, listTools }
    })
    if (families.length > 0) {
      const tools = [createMcpOutputReadTool(artifactStore), ...createMcpResourceTools({ provider, artifactStore })]
      families.push({ identity: 'mcp_resources', category, listTools: async () => tools })
    }
    if (problem !== undefined) {
      families.push({ identity: 'mcp_settings', category, listTools: () => Promise.reject(problem) })
    }
    return families
  }

  /** A changed list of servers counts from the session's next turn. */
  #open(sessionId: string): SessionState {
    let session = this.#sessions.get(sessionId)
    if (!session) {
      session = { manager: new McpManager(this.#needs), isWorking: false, servers: [] }
      this.#sessions.set(sessionId, session)
    }
    if (!session.isWorking) this.#configure(sessionId, session)
    return session
  }

  #configure(sessionId: string, session: SessionState): void {
    const { getSettingsPath, readPolicy } = this.#needs
    session.problem = undefined
    try {
      session.servers = resolveMcpServerRegistrations(getSettingsPath())
    } catch (error) {
      // The settings may be half-written at this moment. Running servers go on.
      session.problem = error
    }
    const { servers } = session
    try {
      const policy = servers.length > 0 ? readPolicy(sessionId) : {}
      session.manager.configure(servers.filter(({ name }) => isMcpServerAllowed(name, policy)))
    } catch (error) {
      session.manager.configure([])
      session.problem = error
    }
  }

  async close(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId)
    this.#sessions.delete(sessionId)
    await session?.manager.dispose().catch((error: unknown) => {
      const message = 'The MCP servers of a session did not end'
      leveledLog(this.#needs.logger, 'warn', message, { err: error, sessionId })
    })
  }

  async dispose(): Promise<void> {
    await Promise.all([...this.#sessions.keys()].map((sessionId) => this.close(sessionId)))
  }
}
