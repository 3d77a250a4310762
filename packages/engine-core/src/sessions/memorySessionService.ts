/*
 * Holds sessions and transcripts in two maps that share session ids but are filled separately:
 * creating a session adds no transcript, and storing messages needs no session. Each session has a
 * record, which listings and status changes use, and a manifest, which is read and written on its
 * own. Stored messages pass through `mergeTranscriptMessages`, so what a compaction dropped from
 * the agent's context stays.
 */
import { findRootSession, type ProviderMessage } from '@loomdesk/engine-shared'
import { mergeTranscriptMessages } from './mergeTranscript.ts'
import type {
  EngineSessionRecord,
  RootSessionInput,
  SessionManifest,
  SessionMetadata,
  SessionService,
} from './types.ts'
import { summarizeUsageFromMessages } from './usageTotals.ts'

interface StoredSession {
  /**
   * Both start from the same input and then part: a status change reaches the record alone, so the
   * manifest still says `running`.
   */
  record: EngineSessionRecord
  manifest: SessionManifest
}

/** A session service for tests, which keeps what a data directory would keep. */
export class MemorySessionService implements SessionService {
  readonly transcripts = new Map<string, readonly ProviderMessage[]>()
  /** Thrown by every write of a transcript while it is set. */
  writeFailure: Error | undefined
  readonly #sessions = new Map<string, StoredSession>()

  async createRootSessionWithArtifacts(input: RootSessionInput) {
    const { sessionId } = input
    const messagesPath = `/sessions/${sessionId}/${sessionId}.messages.json`
    // Creating a known id again keeps the first record and manifest and ignores the new input.
    // Where `isSubagent` is not given, having a parent decides it.
    const stored = this.#sessions.get(sessionId) ?? {
      record: {
        ...input,
        status: 'running',
        endedAt: null,
        exitCode: null,
        isSubagent: input.isSubagent ?? input.parentSessionId !== undefined,
        messagesPath,
        updatedAt: input.startedAt,
      },
      manifest: {
        version: 1,
        session_id: sessionId,
        source: input.source,
        pid: input.pid,
        started_at: input.startedAt,
        status: 'running',
        interactive: input.interactive,
        provider: input.provider,
        model: input.model,
        cwd: input.cwd,
        workspace_root: input.workspaceRoot,
        enable_tools: input.enableTools,
        enable_spawn: input.enableSpawn,
        enable_squads: input.enableSquads,
        prompt: input.prompt,
        metadata: input.metadata,
        messages_path: messagesPath,
      },
    }
    this.#sessions.set(sessionId, stored)
    return { manifest: stored.manifest, manifestPath: `/sessions/${sessionId}/${sessionId}.json`, messagesPath }
  }

  async findSessionArtifacts(sessionId: string) {
    // An unknown id leaves `manifest` undefined, and the `&&` below then answers undefined instead
    // of paths.
    const { manifest } = this.#sessions.get(sessionId) ?? {}
    const path = `/sessions/${sessionId}/${sessionId}`
    return manifest && { manifest, manifestPath: `${path}.json`, messagesPath: `${path}.messages.json` }
  }

  async getSession(sessionId: string) {
    // This is the live record, not a copy, so later status changes show in it.
    return this.#sessions.get(sessionId)?.record
  }

  async listSessions(limit = 200) {
    // Newest means created last here, since a map keeps the order of insertion; `startedAt` plays
    // no part.
    return [...this.#sessions.values()]
      .map(({ record }) => record)
      .toReversed()
      .slice(0, limit)
  }

  async updateSessionStatus(
    sessionId: string,
    status: EngineSessionRecord['status'],
    exitCode: number | null = null,
    details?: SessionMetadata,
  ) {
    const stored = this.#sessions.get(sessionId)
    if (!stored) return { updated: false }
    // New details are laid over the earlier metadata, but an omitted `exitCode` resets the stored
    // one to null. `endedAt` and `updatedAt` stay as they were.
    Object.assign(stored.record, { status, exitCode, metadata: { ...stored.record.metadata, ...details } })
    return { updated: true }
  }

  /**
   * Does nothing, so a session whose process is gone stays `running`.
   */
  async reconcileDeadSessions() {}

  async updateSession() {
    return { updated: true }
  }

  async readSessionManifest(sessionId: string) {
    return this.#sessions.get(sessionId)?.manifest
  }

  async writeSessionManifest(_path: string, manifest: SessionManifest) {
    // The id inside the manifest decides, not the path; for an unknown id nothing is stored.
    const stored = this.#sessions.get(manifest.session_id)
    if (stored) stored.manifest = manifest
  }

  async readSessionMessages(sessionId: string) {
    // The list is copied, so callers may reorder it, but the messages in it are shared.
    return [...(this.transcripts.get(sessionId) ?? [])]
  }

  async peekSessionMessages(sessionId: string) {
    return this.readSessionMessages(sessionId)
  }

  async summarizeUsageOfHelpers(sessionId: string) {
    // Goes by transcripts, so a helper counts even without a session of its own. The root's own
    // messages are left out.
    const helpers = [...this.transcripts].filter(([id]) => id !== sessionId && findRootSession(id) === sessionId)
    return summarizeUsageFromMessages(helpers.flatMap(([, messages]) => messages))
  }

  listSessionManifests() {
    return [...this.#sessions.values()].map(({ record }) => record)
  }

  async persistSessionMessages(sessionId: string, messages: readonly ProviderMessage[]) {
    // Throws before the merge, so the earlier transcript stays untouched.
    if (this.writeFailure) throw this.writeFailure
    // With 1, 2, 3 stored and 2, 4 coming in, the result is 1, 2, 4: what stood before the first
    // incoming message stays, the rest is replaced.
    this.transcripts.set(sessionId, mergeTranscriptMessages(this.transcripts.get(sessionId) ?? [], messages))
  }

  async replaceSessionMessages(sessionId: string, messages: readonly ProviderMessage[]) {
    // No merge here, so a transcript can become shorter. The caller's list itself is kept.
    this.transcripts.set(sessionId, messages)
  }

  async deleteSession(sessionId: string) {
    this.transcripts.delete(sessionId)
    // `deleted` tells whether the session was known; a transcript without a session is removed all
    // the same.
    return { deleted: this.#sessions.delete(sessionId) }
  }

  dispose() {}
}
