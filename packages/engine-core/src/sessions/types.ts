import type { ProviderMessage, SessionStatus } from '@loomdesk/engine-shared'
import type { UsageTotals } from './usageTotals.ts'

/** A session as callers of the engine see it, live or stored. */
export interface EngineSessionRecord {
  sessionId: string
  /** Who started it. */
  source: string
  /** The process that runs it. */
  pid: number
  /** ISO times, as all here. */
  startedAt: string
  /** Null, as `exitCode`, while the session has not ended. */
  endedAt: string | null
  exitCode: number | null
  status: SessionStatus
  /** It stays live between its turns. */
  interactive: boolean
  provider: string
  model: string
  cwd: string
  workspaceRoot: string
  /** Absent on a record that comes from a manifest. */
  workspaceRoots?: WorkspaceRoot[]
  squadName?: string
  enableTools: boolean
  enableSpawn: boolean
  enableSquads: boolean
  parentSessionId?: string
  parentAgentId?: string
  agentId?: string
  conversationId?: string
  isSubagent: boolean
  /** The first one of the session. */
  prompt?: string
  metadata?: SessionMetadata
  hookPath?: string
  messagesPath?: string
  updatedAt: string
}

interface WorkspaceRoot {
  rootId: string
  path: string
  /** A session id. */
  owner: string
}

/** Free-form. The named key is the engine's own. */
export interface SessionMetadata {
  title?: string
  [key: string]: unknown
}

/** The file "<id>.json" in a session's folder, from which a lost database is filled again. */
export interface SessionManifest {
  version: 1
  session_id: string
  source: string
  pid: number
  started_at: string
  ended_at?: string
  exit_code?: number | null
  status: SessionStatus
  interactive: boolean
  provider: string
  model: string
  cwd: string
  workspace_root: string
  squad_name?: string
  enable_tools: boolean
  enable_spawn: boolean
  enable_squads: boolean
  prompt?: string
  metadata?: SessionMetadata
  messages_path?: string
}

/** Where a stored session lies. */
export interface SessionArtifacts {
  manifest: SessionManifest
  manifestPath: string
  messagesPath: string
}

/** What is known of a session before its first turn. */
export interface RootSessionInput extends Omit<
  EngineSessionRecord,
  'endedAt' | 'exitCode' | 'hookPath' | 'isSubagent' | 'messagesPath' | 'status' | 'updatedAt' | 'workspaceRoots'
> {
  /** Where it is absent, a session with a parent is one. */
  isSubagent?: boolean
}

/** What can be changed of a stored session. Null for the prompt removes it. An empty title does the same. */
export interface SessionDetails {
  sessionId: string
  prompt?: string | null
  metadata?: SessionMetadata | null
  title?: string
}

/** How the host keeps its sessions. */
export interface SessionService {
  /**
   * Makes the row, the folder and the manifest of a session that is about to take its first turn here. A session that was
   * stored before keeps its start, its metadata and its messages.
   */
  createRootSessionWithArtifacts(input: RootSessionInput): Promise<SessionArtifacts>
  getSession(sessionId: string): Promise<EngineSessionRecord | undefined>
  /** Newest first. Sessions whose process has died are marked as failed on the way. */
  listSessions(limit?: number): Promise<EngineSessionRecord[]>
  /** Marks the sessions whose process has died as failed. */
  reconcileDeadSessions(): Promise<void>
  /**
   * Lays the details over the session's metadata in the same step. Answers `updated` false when the session is unknown or
   * others kept changing it.
   */
  updateSessionStatus(
    sessionId: string,
    status: SessionStatus,
    exitCode?: number | null,
    details?: SessionMetadata,
  ): Promise<{ updated: boolean; endedAt?: string }>
  updateSession(input: SessionDetails): Promise<{ updated: boolean }>
  readSessionManifest(sessionId: string): Promise<SessionManifest | undefined>
  /** Nothing for a session that has no manifest. */
  findSessionArtifacts(sessionId: string): Promise<SessionArtifacts | undefined>
  writeSessionManifest(manifestPath: string, manifest: SessionManifest): Promise<void>
  /** An empty list for a session without a transcript. A damaged file is moved aside and fails the call. */
  readSessionMessages(sessionId: string): Promise<ProviderMessage[]>
  /**
   * Reads a transcript without moving a damaged file aside, and answers nothing for one. Whoever opens the session deals
   * with it.
   */
  peekSessionMessages(sessionId: string): Promise<ProviderMessage[] | undefined>
  /** What the agents have used that worked for this chat, as far as their conversations tell. */
  summarizeUsageOfHelpers(sessionId: string): Promise<UsageTotals>
  /** All that have a manifest, whether or not the host lists them. */
  listSessionManifests(): EngineSessionRecord[]
  /** Stores what the agent holds. What was stored before and has left the agent's context stays. */
  persistSessionMessages(sessionId: string, messages: readonly ProviderMessage[], systemPrompt?: string): Promise<void>
  /** Stores exactly these messages. */
  replaceSessionMessages(sessionId: string, messages: readonly ProviderMessage[]): Promise<void>
  /** Removes the files first and the row last, so that a deletion that was cut short can be repeated. */
  deleteSession(sessionId: string): Promise<{ deleted: boolean }>
  dispose(): void | Promise<void>
}
