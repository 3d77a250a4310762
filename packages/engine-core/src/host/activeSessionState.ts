import { findRootSession, type SessionStatus } from '@loomdesk/engine-shared'
import type {
  SessionArtifacts,
  SessionManifest,
  SessionMetadata,
  EngineSessionRecord,
  SessionService,
} from '../sessions/index.ts'
import type { HostReports } from './hostReports.ts'
import type { SessionUsage } from './sessionUsage.ts'
import { resolveWorkspacePath } from './turnInput.ts'
import type { ParentAgent, SessionConfig } from './types.ts'

interface SessionStateOptions {
  sessionId: string
  interactive: boolean
  source: string
  metadata?: SessionMetadata
  parent?: ParentAgent
  /** Called for a sub-agent. */
  identifyAgent: () => Pick<EngineSessionRecord, 'agentId' | 'conversationId'>
  /** What an earlier process has left of the session. */
  stored?: EngineSessionRecord
  service: SessionService
  reports: HostReports
  /** Stored with each status. */
  usage: SessionUsage
}

/** How a live session stands, and what is stored of it. Nothing is stored before its first turn. */
export class ActiveSessionState {
  readonly #options: SessionStateOptions
  readonly #startedAt: string
  #metadata: SessionMetadata | undefined
  #prompt: string | undefined
  #artifacts: SessionArtifacts | undefined
  #status: SessionStatus = 'idle'
  #updatedAt: string
  #endedAt: string | null = null
  #lastWrite: Promise<unknown> = Promise.resolve()
  #exitCode: number | null = null

  constructor(options: SessionStateOptions) {
    const { stored, metadata } = options
    this.#options = options
    this.#startedAt = stored?.startedAt ?? new Date().toISOString()
    this.#updatedAt = this.#startedAt
    this.#metadata = stored?.metadata || metadata ? { ...stored?.metadata, ...metadata } : undefined
    this.#prompt = stored?.prompt
  }

  get artifacts(): SessionArtifacts | undefined {
    return this.#artifacts
  }

  get hasEnded(): boolean {
    return isTerminal(this.#status)
  }

  /** Makes the session's row and files. Its title comes from the prompt. */
  async ensureSessionPersisted(config: SessionConfig, prompt: string): Promise<void> {
    if (this.#artifacts) return
    const { sessionId, service } = this.#options
    this.#prompt ??= prompt
    this.#artifacts = await service.createRootSessionWithArtifacts({
      sessionId,
      ...this.#origin,
      pid: process.pid,
      provider: config.providerId,
      model: config.modelId,
      cwd: config.cwd,
      workspaceRoot: resolveWorkspacePath(config),
      enableTools: config.enableTools !== false,
      enableSpawn: config.enableTools !== false && config.enableSpawnAgent !== false,
      enableSquads: false,
      prompt: this.#prompt,
      metadata: this.#metadata,
      startedAt: this.#startedAt,
    })
  }

  /** Also changes the metadata of a session that is not stored yet. */
  updateMetadata(change: (metadata: SessionMetadata) => SessionMetadata): Promise<void> {
    return this.#afterOthers(() => this.#updateMetadata(change))
  }

  async #updateMetadata(change: (metadata: SessionMetadata) => SessionMetadata): Promise<void> {
    const { sessionId, service } = this.#options
    const stored = await service.getSession(sessionId)
    this.#metadata = change(stored?.metadata ?? this.#metadata ?? {})
    if (stored) await service.updateSession({ sessionId, metadata: this.#metadata })
    if (!this.#artifacts) return
    const { manifest } = this.#artifacts
    this.#artifacts = { ...this.#artifacts, manifest: { ...manifest, metadata: this.#metadata } }
  }

  async updateStatus(status: SessionStatus, exitCode: number | null = null): Promise<void> {
    await this.storeStatus(status, exitCode)
    this.reportStatus()
  }

  /**
   * Where storing fails, the status counts here all the same: whoever waits for the end of a turn would wait for ever.
   * The same goes for a session that another process has deleted.
   */
  storeStatus(status: SessionStatus, exitCode: number | null = null): Promise<void> {
    return this.#afterOthers(() => this.#storeStatus(status, exitCode))
  }

  async #storeStatus(status: SessionStatus, exitCode: number | null): Promise<void> {
    if (!this.#artifacts) return
    const { sessionId, parent, service, reports, usage } = this.#options
    let isRefused = false
    let endedAt: string | undefined
    try {
      const stored = await service.updateSessionStatus(sessionId, status, exitCode, usage.toMetadata())
      isRefused = !stored.updated
      endedAt = stored.endedAt
    } catch (error) {
      reports.warn('session.update_status', 'Failed to store the status of a session', error, { sessionId })
    }
    const now = endedAt ?? new Date().toISOString()
    this.#status = status
    this.#updatedAt = now
    this.#endedAt = isTerminal(status) ? now : null
    this.#exitCode = isTerminal(status) ? exitCode : null
    // From the manifests, a lost list of chats is made again, to which no sub-agent belongs.
    if (!isRefused && !parent) await this.#writeManifest(this.#artifacts)
  }

  reportStatus(): void {
    const { sessionId, reports } = this.#options
    if (this.#artifacts) reports.emit({ type: 'status', payload: { sessionId, status: this.#status } })
  }

  toRecord(config: SessionConfig): EngineSessionRecord {
    const { sessionId } = this.#options
    const workspaceRoot = resolveWorkspacePath(config)
    return {
      sessionId,
      ...this.#origin,
      pid: process.pid,
      startedAt: this.#startedAt,
      endedAt: this.#endedAt,
      exitCode: this.#exitCode,
      status: this.#status,
      provider: config.providerId,
      model: config.modelId,
      cwd: config.cwd,
      workspaceRoot,
      workspaceRoots: [{ rootId: 'root', path: workspaceRoot, owner: sessionId }],
      enableTools: config.enableTools !== false,
      enableSpawn: config.enableTools !== false && config.enableSpawnAgent !== false,
      enableSquads: false,
      prompt: this.#prompt,
      metadata: this.#artifacts?.manifest.metadata ?? this.#metadata,
      messagesPath: this.#artifacts?.messagesPath,
      updatedAt: this.#updatedAt,
    }
  }

  /**
   * Who has started the session, and for whom it works. Programs can say so in the metadata of their sessions. A stored
   * session keeps its origin.
   */
  get #origin() {
    const { source, interactive, parent, stored, identifyAgent } = this.#options
    if (parent) {
      // Whoever lists the agents of a chat finds them at any depth.
      const parentSessionId = findRootSession(parent.sessionId)
      const ids = { parentSessionId, parentAgentId: parent.agentId, ...identifyAgent() }
      return { source, interactive: false, ...ids, isSubagent: true }
    }
    const { isSubagent = stored?.isSubagent, ...metadata } = this.#metadata ?? {}
    const read = (key: 'agentId' | 'conversationId' | 'parentAgentId' | 'parentSessionId') => {
      const value = metadata[key]
      return typeof value === 'string' ? value : stored?.[key]
    }
    return {
      source: stored?.source ?? source,
      interactive,
      parentSessionId: read('parentSessionId'),
      parentAgentId: read('parentAgentId'),
      agentId: read('agentId'),
      conversationId: read('conversationId'),
      isSubagent: isSubagent === true,
    }
  }

  /** Runs the writes one after the other: of two changes of the metadata at once, one would be lost. */
  #afterOthers(write: () => Promise<void>): Promise<void> {
    const result = this.#lastWrite.then(write)
    this.#lastWrite = result.catch(() => {})
    return result
  }

  async #writeManifest(artifacts: SessionArtifacts): Promise<void> {
    const { sessionId, service, reports, usage } = this.#options
    try {
      const { ended_at: _, ...stored } = (await service.readSessionManifest(sessionId)) ?? artifacts.manifest
      const manifest: SessionManifest = {
        ...stored,
        status: this.#status,
        exit_code: this.#exitCode,
        metadata: { ...stored.metadata, ...usage.toMetadata() },
        ...(this.#endedAt && { ended_at: this.#endedAt }),
      }
      this.#artifacts = { ...artifacts, manifest }
      await service.writeSessionManifest(artifacts.manifestPath, manifest)
    } catch (error) {
      reports.warn('session.write_manifest', 'Failed to write the manifest of a session', error, { sessionId })
    }
  }
}

function isTerminal(status: SessionStatus): boolean {
  return status === 'completed' || status === 'failed' || status === 'cancelled'
}
