import {
  createMcpOutputReadTool,
  createMcpResourceTools,
  createMcpTools,
  isMcpServerAllowed,
  type LateToolFamily,
  McpManager,
  type McpServerRegistration,
  resolveMcpServerRegistrations,
  type ToolArtifactStore,
} from '@loomdesk/engine-core'
import { allowedMcpServers, deniedMcpServers } from '@loomdesk/ipc/areas/organizationPolicy'
import { toEngineLogger } from '../platform/index.ts'
import type { ServiceBase } from '../service/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { resolveMcpSettingsPath } from './mcpSettingsPath.ts'

/** After that, the turn's first request is on its way, and nobody waits for this process. */
const REQUEST_MS = 250

type ManagerNeeds = ConstructorParameters<typeof McpManager>[0]

interface Needs extends ManagerNeeds, Pick<ServiceBase, 'config' | 'dataDir' | 'log'> {
  artifactStore: ToolArtifactStore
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

  get sessionModule(): SessionModule {
    return {
      lateTools: (sessionId) => this.#listFamilies(sessionId),
      onEngineEvent: (sessionId, event) => {
        if (event.type !== 'status') return
        const isWorking = event.payload.status === 'running'
        const session = isWorking ? this.#open(sessionId) : this.#sessions.get(sessionId)
        if (!session) return
        session.isWorking = isWorking
        if (isWorking) setTimeout(() => session.manager.startBackgroundConnections(), REQUEST_MS)
      },
      onEngineReleased: (sessionId) => void this.#close(sessionId),
      close: (sessionId) => this.#close(sessionId),
      dispose: async () => {
        await Promise.all([...this.#sessions.keys()].map((sessionId) => this.#close(sessionId)))
      },
    }
  }

  #listFamilies(sessionId: string): LateToolFamily[] {
    const { artifactStore, log } = this.#needs
    const logger = toEngineLogger(log)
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
    if (!session.isWorking) this.#configure(session)
    return session
  }

  #configure(session: SessionState): void {
    const { config, dataDir } = this.#needs
    session.problem = undefined
    try {
      session.servers = resolveMcpServerRegistrations(resolveMcpSettingsPath({ dataDir }))
    } catch (error) {
      // Somebody may be writing them at this moment. Those that run go on.
      session.problem = error
    }
    const { servers } = session
    try {
      session.manager.configure(servers.length > 0 ? servers.filter(createPolicyFilter(config)) : [])
    } catch (error) {
      session.manager.configure([])
      session.problem = error
    }
  }

  async #close(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId)
    this.#sessions.delete(sessionId)
    await session?.manager.dispose().catch((error: unknown) => {
      this.#needs.log.warn({ err: error, sessionId }, 'The MCP servers of a session did not end')
    })
  }
}

/** Throws when the organisation's policy cannot be read. */
function createPolicyFilter(config: Needs['config']): (server: McpServerRegistration) => boolean {
  const policy = { allowedNames: config.get(allowedMcpServers), deniedNames: config.get(deniedMcpServers) }
  return ({ name }) => isMcpServerAllowed(name, policy)
}
