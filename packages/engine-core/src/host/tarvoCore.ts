import { join } from 'node:path'
import {
  type AgentTool,
  type HookRunSummary,
  type PendingRewind,
  type ProviderMessage,
  resolveDefaultHomeDir,
  type RewindReport,
  SessionNotFoundError,
  type ToolDescription,
  type WorkspaceDiffEntry,
} from '@loomdesk/engine-shared'
import {
  CoreSessionService,
  type CoreSessionEventListener,
  type EngineSessionRecord,
  type SessionHistoryOptions,
  type SessionHistoryRow,
  type SessionMetadata,
  type SessionService,
  type SubscribeOptions,
} from '../sessions/index.ts'
import type { RewindPreview } from '../checkpoints/index.ts'
import type { DeferredTool } from '../tool-index/index.ts'
import { type CompactionSettings, CompactionStore } from '../extensions/context/index.ts'
import { SessionContinuityStore } from '../extensions/continuity/index.ts'
import { FeatureFlagsService, NoOpFeatureFlagsProvider } from '../feature-flags/index.ts'
import { resolveCoreDistinctId } from '../telemetry/index.ts'
import { appendHookLogEntry } from '../hooks/index.ts'
import { TarvoCoreAutomationController } from './automationController.ts'
import { requireAvailableEnvironment } from './executionEnvironments.ts'
import { LocalRuntimeHost } from './localRuntimeHost.ts'
import type { PendingPrompts } from './pendingPrompts.ts'
import { SessionEquipment } from './sessionEquipment.ts'
import { normalizeRuntimeCapabilities } from './sessionTools.ts'
import { SessionVersioning } from './sessionVersioning.ts'
import { SettingsApi } from './settingsApi.ts'
import { SubAgentRuns } from './subAgentRuns.ts'
import type {
  CheckpointInput,
  CompactionResult,
  RestoreInput,
  RewindInput,
  SendInput,
  SessionConfig,
  StartInput,
  StartResult,
  StopOptions,
  SubAgentInput,
  TarvoCoreOptions,
  TurnResult,
} from './types.ts'

/**
 * The engine, as applications use it: sessions start, take turns and keep their transcripts, and everything that happens
 * in them is an event. One serves a whole process until it is disposed of.
 */
export class TarvoCore {
  /** The messages that wait behind the running turns. */
  readonly pendingPrompts: Pick<
    PendingPrompts,
    'clear' | 'delete' | 'isEmpty' | 'list' | 'listUnstored' | 'reorder' | 'restore' | 'steer' | 'update'
  >
  readonly featureFlags: FeatureFlagsService
  /** The rules, skills and workflows of the person and a workspace. */
  readonly settings: SettingsApi
  /** The automations of the program, if it has some. */
  readonly automation: TarvoCoreAutomationController
  readonly #options: TarvoCoreOptions
  readonly #host: LocalRuntimeHost
  readonly #equipment: SessionEquipment
  readonly #versioning: SessionVersioning
  readonly #subAgents: SubAgentRuns
  readonly #closeService: () => void | Promise<void>

  static async create(options: TarvoCoreOptions): Promise<TarvoCore> {
    const sessionsDir = options.dataDir !== undefined ? join(options.dataDir, 'sessions') : undefined
    const distinctId = await resolveCoreDistinctId(options.distinctId, sessionsDir)
    options.telemetry?.setDistinctId(distinctId)
    return TarvoCore.#open({ ...options, distinctId })
  }

  static #open(options: TarvoCoreOptions): TarvoCore {
    if ('sessionService' in options) return new TarvoCore(options, options.sessionService, () => {})
    const { dataDir, logger, telemetry } = options
    const sessionsDir = join(dataDir, 'sessions')
    const ownService = new CoreSessionService({
      databaseDir: dataDir,
      sessionsDir,
      logger,
      telemetry,
      onDeadSession: (session) => appendHookLogEntry({ dataDir, logger }, session),
    })
    return new TarvoCore(options, ownService, () => ownService.dispose(), {
      boundary: new CompactionStore({ sessionsDir }),
      continuity: new SessionContinuityStore({ sessionsDir, now: () => new Date().toISOString() }),
    })
  }

  private constructor(
    options: TarvoCoreOptions,
    sessionService: SessionService,
    closeService: () => void | Promise<void>,
    stores?: CompactionSettings['stores'],
  ) {
    const { telemetry, logger, distinctId, clientName } = options
    const context = { distinctId, clientName }
    this.featureFlags =
      options.featureFlags ??
      new FeatureFlagsService({ provider: new NoOpFeatureFlagsProvider(), telemetry, logger, context })
    this.#options = options
    this.#host = new LocalRuntimeHost({
      ...options,
      sessionService,
      stores,
      preparation: {
        prepare: (sessionId, input) => this.#equipment.prepare(sessionId, input),
        release: (sessionId) => this.#equipment.release(sessionId),
      },
    })
    const { dataDir, homeDir = join(resolveDefaultHomeDir() ?? '/', '.tarvo') } = options
    const needs = { dataDir, logger, host: this.#host }
    this.#versioning = new SessionVersioning({ ...needs, start: (input) => this.start(input) })
    this.#subAgents = new SubAgentRuns(this.#host)
    this.#equipment = new SessionEquipment({
      ...options,
      ...needs,
      homeDir,
      versioning: this.#versioning,
      subAgents: this.#subAgents,
    })
    this.settings = new SettingsApi(this.#equipment.instructions)
    this.automation = new TarvoCoreAutomationController(options.getAutomationService ?? refuseAutomations)
    this.#closeService = closeService
    this.pendingPrompts = this.#host.pendingPrompts
  }

  /**
   * Hands the listener every event, of one session or of all, before the engine goes on. Answers how to stop that.
   */
  subscribe(listener: CoreSessionEventListener, options?: SubscribeOptions): () => void {
    return this.#host.subscribe(listener, options)
  }

  /**
   * Makes a session live. With a prompt, it settles when the first turn has ended; the turn has begun when the status
   * "running" is reported. A start that fails may have left the session live: `stop` is safe in any case.
   */
  async start(input: StartInput): Promise<StartResult> {
    const { config, environmentId = 'local' } = input
    const { capabilities, logger, telemetry } = this.#options
    const toolPolicies = { ...this.#options.toolPolicies, ...config.toolPolicies }
    requireAvailableEnvironment(environmentId)
    return this.#host.startSession({
      ...input,
      config: { ...config, toolPolicies, logger: config.logger ?? logger, telemetry: config.telemetry ?? telemetry },
      capabilities: normalizeRuntimeCapabilities(capabilities, input.capabilities),
    })
  }

  /**
   * Makes a session live whose agent works for that of another live session. It has what its parent has, its events name its
   * own session, and it ends with its parent's at the latest. For one that has ended, a `SessionNotFoundError` is thrown.
   */
  startSubAgent(input: SubAgentInput): Promise<void> {
    return this.#host.startSubAgent(input)
  }

  /**
   * Sends a message to a live session. With a delivery, it settles when the message waits or its turn runs; without
   * one, it answers how the turn went.
   */
  send(input: SendInput): Promise<TurnResult | undefined> {
    return this.#host.send(input)
  }

  /**
   * Gives the first prompt that waits in a live session its turn, unless the session is at work. Settles when the turn runs.
   * When it fails, the prompt still waits.
   */
  takeNextPrompt(sessionId: string): Promise<void> {
    return this.#host.takeNextPrompt(sessionId)
  }

  /** Whether a turn runs or is being prepared. */
  hasTurn(sessionId: string): boolean {
    return this.#host.hasTurn(sessionId)
  }

  /** Stops the running turn with all sub-agents, and drops what waits behind it. The session stays live, and so do they. */
  abort(sessionId: string, reason?: unknown): Promise<void> {
    return this.#host.abort(sessionId, reason)
  }

  /**
   * Ends a session. Afterwards it is no longer live, and nothing that its agent started runs any more. What people have
   * written behind its turn waits for the next start.
   */
  stop(sessionId: string, options?: StopOptions): Promise<void> {
    return this.#host.stopSession(sessionId, options)
  }

  /** Removes everything that is stored of a session. Answers false when there was nothing. */
  async delete(sessionId: string): Promise<boolean> {
    const session = await this.#host.getSession(sessionId)
    const isDeleted = await this.#host.deleteSession(sessionId)
    if (session) await this.#versioning.delete(session)
    this.#equipment.forget(sessionId)
    return isDeleted
  }

  /**
   * Puts the files of a session back as they were when so many of its turns had ended. With `restore.messages`, the session
   * ends, loses what was said since, and starts again with `start`; the answer says how.
   */
  restore(input: RestoreInput): Promise<StartResult | undefined> {
    return this.#versioning.restore(input)
  }

  /** The files of a session that are no longer as they were when so many of its turns had ended. */
  compareCheckpoint(input: CheckpointInput): Promise<WorkspaceDiffEntry[]> {
    return this.#versioning.compare(input)
  }

  /** All that it would mean to take a session back, in its files and its conversation, to when so many turns had ended. */
  previewRewind(input: RewindInput): Promise<RewindPreview> {
    return this.#versioning.previewRewind(input)
  }

  /**
   * Takes a session back as `previewRewind` describes it, unless somebody has changed files since the last turn. A session
   * that is live stays so. `nextRewindState` says what is left of the state that the caller has handed in.
   */
  rewind(input: RewindInput): Promise<RewindReport> {
    return this.#versioning.rewind(input)
  }

  /** Whether a rewind of the session was cut short. */
  findPendingRewind(sessionId: string): Promise<PendingRewind> {
    return this.#versioning.findPendingRewind(sessionId)
  }

  /** Finishes a rewind that was cut short, or leaves everything as it is now. Answers nothing where nothing was done. */
  resolvePendingRewind(sessionId: string, action: 'discard' | 'resume'): Promise<RewindReport | null> {
    return this.#versioning.resolvePendingRewind(sessionId, action)
  }

  /** How the hooks of a session have gone since the engine began, the newest first. */
  async listHookRuns(sessionId: string, limit = 20): Promise<HookRunSummary[]> {
    if (!(await this.#host.getSession(sessionId))) throw new SessionNotFoundError(sessionId)
    return this.#equipment.listHookRuns(sessionId, limit)
  }

  /**
   * How many agents may work for those of a session at once, until that ends. With 0, nobody may start any: who is at work
   * goes on.
   */
  setSubAgentConcurrency(sessionId: string, limit: number): void {
    this.#subAgents.setLimit(sessionId, limit)
  }

  get(sessionId: string): Promise<EngineSessionRecord | undefined> {
    return this.#host.getSession(sessionId)
  }

  /** Changes what is kept with a session besides its conversation, also in the middle of a turn. */
  updateMetadata(sessionId: string, change: (metadata: SessionMetadata) => SessionMetadata): Promise<void> {
    return this.#host.updateSessionMetadata(sessionId, change)
  }

  listSessions(limit?: number): Promise<EngineSessionRecord[]> {
    return this.#host.listSessions(limit)
  }

  /** What a program shows as its history: newest first, each session with its title and its cost. */
  listSessionHistory(options?: SessionHistoryOptions): Promise<SessionHistoryRow[]> {
    return this.#host.listSessionHistory(options)
  }

  /** Marks stored sessions as failed whose process has died. One pass after the start is enough. */
  reconcileDeadSessions(): Promise<void> {
    return this.#host.reconcileDeadSessions()
  }

  /** The whole transcript, also what the agent no longer has in its context. */
  readMessages(sessionId: string): Promise<ProviderMessage[]> {
    return this.#host.readSessionMessages(sessionId)
  }

  /** Makes exactly these messages the transcript. Refused while the session runs a turn. */
  replaceMessages(sessionId: string, messages: readonly ProviderMessage[]): Promise<void> {
    return this.#host.replaceMessages(sessionId, messages)
  }

  /**
   * Sums up the older part of a live session's conversation for its agent. Refused while the session runs a turn. Whoever asks
   * meanwhile shares the answer, also when the first one's signal ends it.
   */
  compact(sessionId: string, signal?: AbortSignal): Promise<CompactionResult> {
    return this.#host.compactSession(sessionId, signal)
  }

  /** With a new session configuration, the change counts from the next turn; without one, at once. */
  updateSessionModel(sessionId: string, modelId: string, config?: SessionConfig): Promise<void> {
    return this.#host.updateSessionModel(sessionId, modelId, config && this.#equipment.connect(sessionId, config))
  }

  listSessionTools(sessionId: string): Promise<ToolDescription[]> {
    return this.#host.listTools(sessionId)
  }

  /** The tools that the session's agent could load, and has not. Those of MCP servers are missing while these do not answer. */
  listDeferredTools(sessionId: string): Promise<DeferredTool[]> {
    return this.#host.listDeferredTools(sessionId)
  }

  /**
   * Gives the agent more tools, at once and until the session ends. A name that is taken keeps its tool. Answers the names of
   * those that it has got.
   */
  addSessionTools(sessionId: string, tools: readonly AgentTool[]): Promise<string[]> {
    return this.#host.addTools(sessionId, tools)
  }

  /** Gives the agent a tool that it could load by itself, at once and also in the middle of a turn. */
  loadDeferredTool(sessionId: string, name: string): Promise<string[]> {
    return this.#host.loadDeferredTool(sessionId, name)
  }

  /**
   * Counts at once, also in the middle of a turn, and until the session ends. Only a tool of `listLateTools` can be loaded
   * again. Answers the names that were there to remove.
   */
  removeSessionTools(sessionId: string, names: readonly string[]): Promise<string[]> {
    return this.#host.removeTools(sessionId, names)
  }

  /**
   * Runs a tool for whoever calls tools beside the session's agent, under the same approval. What the agent has not loaded
   * can be called as well.
   */
  executeExternalTool(sessionId: string, name: string, input: unknown): Promise<unknown> {
    return this.#host.executeExternalTool(sessionId, name, input)
  }

  /** Ends all sessions. */
  async dispose(): Promise<void> {
    try {
      await this.#host.dispose()
    } finally {
      try {
        await Promise.all([this.#equipment.dispose(), this.#versioning.settle()])
      } finally {
        await this.#closeService()
      }
    }
  }
}

function refuseAutomations(): never {
  throw new Error('This program has no automations.')
}
