/*
 * Turns the configuration that a session starts with into one that carries its extensions, tools
 * and stored keys. `prepare` asks the program for its own additions first and then equips the
 * session; `release` takes down what belongs to that session, and `dispose` ends the services
 * behind all of them. Hooks, MCP servers and known keys are shared between sessions, while
 * policies and bootstraps are held by session id until `release`.
 */
import { join } from 'node:path'
import { type EngineLogger, type HookRunSummary, leveledLog } from '@loomdesk/engine-shared'
import { SessionFiles, ToolArtifactStore } from '../artifacts/index.ts'
import { createHookExtension, DeferredHookMessages, HookLifecycle } from '../hooks/index.ts'
import { UserInstructions } from '../instructions/index.ts'
import { createMcpClientFactory, type McpSecretStore, resolveMcpSettingsPath, SessionServers } from '../mcp/index.ts'
import type { LocalRuntimeHost } from './localRuntimeHost.ts'
import { notify } from './notify.ts'
import type { SessionVersioning } from './sessionVersioning.ts'
import { StoredConnections } from './storedConnections.ts'
import { subAgentExtension, type SubAgentRuns } from './subAgentRuns.ts'
import { resolveWorkspacePath } from './turnInput.ts'
import type { LocalRuntimeOptions, SessionBootstrap, SessionConfig, StartInput, TarvoCoreOptions } from './types.ts'

interface Needs extends Pick<
  TarvoCoreOptions,
  | 'clientName'
  | 'distinctId'
  | 'hookOptions'
  | 'hookTargets'
  | 'isHookConfirmed'
  | 'mcpOAuthSecretStore'
  | 'onHookRun'
  | 'prepare'
  | 'providerSettingsManager'
  | 'telemetry'
> {
  /** Absent where a program keeps its sessions in another way. */
  dataDir: string | undefined
  homeDir: string
  logger?: EngineLogger | undefined
  host: LocalRuntimeHost
  versioning: SessionVersioning
  subAgents: SubAgentRuns
}

/**
 * Equips sessions with what their start asks for: hooks, rules, skills, MCP servers, checkpoints, sub-agents and stored
 * keys.
 */
export class SessionEquipment {
  readonly instructions: UserInstructions
  readonly #needs: Needs
  readonly #hooks: HookLifecycle
  readonly #hookMessages = new DeferredHookMessages()
  readonly #servers: SessionServers
  /** Of the live sessions that have MCP servers. */
  readonly #policies = new Map<string, LocalRuntimeOptions['mcpServerPolicy']>()
  /**
   * What the program's `prepare` answered, kept so that `release` can dispose of it.
   */
  readonly #bootstraps = new Map<string, SessionBootstrap>()
  /**
   * Keys of all sessions. None is removed, so one that was replaced, or whose session was
   * released, still counts as a secret for later artifacts.
   */
  readonly #keys = new Set<string>()
  readonly #connections: StoredConnections | undefined

  constructor(needs: Needs) {
    // A missing `dataDir` is accepted here, since a session may need no storage; `#equip` throws
    // once one asks for checkpoints, hooks or MCP servers.
    const { dataDir = '', homeDir, logger, isHookConfirmed = () => false, onHookRun } = needs
    const { providerSettingsManager: settings, telemetry } = needs
    const now = Date.now
    this.#needs = needs
    this.#connections = settings && new StoredConnections(settings, telemetry)
    this.instructions = new UserInstructions({ homeDir, logger })
    this.#hooks = new HookLifecycle({
      ...needs.hookOptions,
      dataDir,
      homeDir,
      logger,
      now,
      isIsolated: () => false,
      isConfirmed: isHookConfirmed,
      initialTargets: needs.hookTargets,
      // An observer that throws or rejects costs no more than a warning, because `notify` passes
      // its error to this callback instead of the hook's run.
      onRunSummary(run) {
        if (!onHookRun) return
        notify(onHookRun, run, (error) => {
          leveledLog(logger, 'warn', 'The observer of hooks failed', { err: error, sessionId: run.sessionId })
        })
      },
    })
    const getSettingsPath = () => resolveMcpSettingsPath({ dataDir })
    const secretStore = needs.mcpOAuthSecretStore ?? new PassingSecrets()
    this.#servers = new SessionServers({
      artifactStore: new ToolArtifactStore({
        files: new SessionFiles(join(dataDir, 'sessions')),
        // Read anew at each call, so it includes keys that a resolver answers after this
        // constructor has run.
        listSecrets: () => [...this.#keys],
        now,
      }),
      logger,
      getSettingsPath,
      readPolicy: (sessionId) => this.#policies.get(sessionId) ?? {},
      createClient: createMcpClientFactory(() => ({ settingsPath: getSettingsPath(), secretStore })),
    })
    needs.host.subscribe((event) => {
      const { sessionId } = event.payload
      // An entry in `#policies` marks a session as one with MCP servers. Once `release` has
      // removed it, later events of that session are ignored.
      if (this.#policies.has(sessionId)) this.#servers.follow(sessionId, event)
    })
  }

  async prepare(sessionId: string, input: StartInput): Promise<StartInput> {
    const bootstrap = await this.#needs.prepare?.({ ...input, config: { ...input.config, sessionId } })
    // Stored before the session is equipped, so `release` can still dispose of it when `#equip`
    // throws.
    if (bootstrap) this.#bootstraps.set(sessionId, bootstrap)
    // The order is kept to the end: with `a` in the config, `b` in the local runtime and `c` from
    // the bootstrap, `#equip` starts its list as `a`, `b`, `c` and adds its own behind them.
    const extensions = [...(input.localRuntime?.extensions ?? []), ...(bootstrap?.extensions ?? [])]
    return { ...input, config: this.#equip(sessionId, input.config, { ...input.localRuntime, extensions }) }
  }

  #equip(sessionId: string, config: SessionConfig, localRuntime: LocalRuntimeOptions): SessionConfig {
    const { configExtensions = [], mcpServerPolicy = {} } = localRuntime
    const { dataDir, versioning, subAgents, clientName, distinctId } = this.#needs
    const { userInstructionService: instructions = this.instructions } = localRuntime
    const isStoring = config.checkpoint?.enabled || configExtensions.some((kind) => kind === 'hooks' || kind === 'mcp')
    // Thrown before a policy is stored or a checkpoint extension is created, so a refused start
    // leaves neither behind.
    if (isStoring && dataDir === undefined) throw new Error('Checkpoints, hooks and MCP servers need a "dataDir".')
    const folder = resolveWorkspacePath(config)
    // New arrays, so that the pushes below do not reach the caller's configuration. `equipped`
    // holds these same two arrays, which is why additions made after its creation still appear in
    // it.
    const extensions = [...(config.extensions ?? []), ...(localRuntime.extensions ?? [])]
    const toolFamilies = [...(config.toolFamilies ?? [])]
    const extensionContext = {
      ...(clientName && { client: { name: clientName } }),
      ...(distinctId && { user: { distinctId } }),
      ...localRuntime.extensionContext,
    }
    const equipped: SessionConfig = { ...this.connect(sessionId, config), extensions, extensionContext, toolFamilies }

    if (config.checkpoint?.enabled) extensions.push(versioning.follow(sessionId, folder))
    if (configExtensions.includes('rules')) extensions.push(instructions.createRules(folder))
    if (configExtensions.includes('skills')) {
      const { extension, executor: skills } = instructions.createSkills(folder)
      extensions.push(extension)
      equipped.toolExecutors = { ...config.toolExecutors, skills }
      // The program's own expansion goes first, and slash commands are resolved in its result, or
      // in the given text when it answers nothing.
      equipped.expandPrompt = (text) =>
        instructions.resolveRuntimeSlashCommand(folder, config.expandPrompt?.(text) ?? text)
    }
    if (configExtensions.includes('hooks')) extensions.push(this.#createHooks(sessionId, folder))
    if (configExtensions.includes('mcp')) {
      // Even an empty policy must be stored, since the subscription in the constructor follows
      // only sessions that have an entry.
      this.#policies.set(sessionId, mcpServerPolicy)
      // A function instead of a list, because servers may offer their tools after the session has
      // started. The program's late tools stay in front.
      equipped.listLateTools = () => [...(config.listLateTools?.() ?? []), ...this.#servers.listFamilies(sessionId)]
    }
    // Both settings count as on when they are absent; only an explicit `false` leaves sub-agents
    // out.
    if (config.enableTools !== false && config.enableSpawnAgent !== false) {
      extensions.push(subAgentExtension)
      toolFamilies.push(...subAgents.createFamilies(folder, config))
    }
    return equipped
  }

  /**
   * Completes a connection with what is stored for its provider, and keeps its keys out of what is stored of its tools, also
   * those that it gets later.
   */
  connect(sessionId: string, given: SessionConfig): SessionConfig {
    const config = this.#connections?.complete(sessionId, given) ?? given
    const { apiKey, apiKeyResolver } = config
    if (apiKey) this.#keys.add(apiKey)
    if (!apiKeyResolver) return config
    return {
      ...config,
      // Each resolved key is recorded before the caller receives it, so it is a known secret
      // before any request can use it.
      apiKeyResolver: async (refusedKey) => {
        const key = await apiKeyResolver(refusedKey)
        if (key) this.#keys.add(key)
        return key
      },
    }
  }

  listHookRuns(sessionId: string, limit?: number): HookRunSummary[] {
    // A copy, so a caller that changes the answer does not change the records of the lifecycle.
    return structuredClone(this.#hooks.listRuns(sessionId, limit))
  }

  async release(sessionId: string): Promise<void> {
    const { logger, subAgents } = this.#needs
    const bootstrap = this.#bootstraps.get(sessionId)
    // Both entries go before the first `await`. A second call during the closing then finds no
    // bootstrap to dispose of again, and events that still arrive are not followed.
    this.#bootstraps.delete(sessionId)
    this.#policies.delete(sessionId)
    subAgents.forget(sessionId)
    await this.#servers.close(sessionId)
    // A failing `dispose` of the program is logged and does not make the release fail.
    try {
      await bootstrap?.dispose?.()
    } catch (error) {
      leveledLog(logger, 'warn', 'What belongs to a session did not end', { err: error, sessionId })
    }
  }

  /** For a session that is deleted. */
  forget(sessionId: string): void {
    this.#hooks.forget(sessionId)
  }

  async dispose(): Promise<void> {
    await Promise.all([this.#hooks.dispose(), this.#servers.dispose(), this.#connections?.settle()])
  }

  /**
   * The lifecycle and the deferred messages are the same objects for all sessions; `sessionId`
   * tells their users apart.
   */
  #createHooks(sessionId: string, folder: string) {
    return createHookExtension({
      lifecycle: this.#hooks,
      messages: this.#hookMessages,
      sessionId,
      getPlace: () => ({ projectPath: folder, workspaceRoot: folder }),
      stripNotes: (text) => text,
      logger: this.#needs.logger,
      now: Date.now,
    })
  }
}

/** Keeps secrets until the engine ends. */
class PassingSecrets implements McpSecretStore {
  readonly #secrets = new Map<string, string>()

  get(key: string): string | null {
    return this.#secrets.get(key) ?? null
  }

  /**
   * The map changes before the promise is returned, so a `get` right after the call already sees
   * the new value.
   */
  async set(key: string, value: string): Promise<void> {
    this.#secrets.set(key, value)
  }

  async delete(key: string): Promise<void> {
    this.#secrets.delete(key)
  }
}
