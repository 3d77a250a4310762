/*
 * Sessions are kept twice: as rows in a store that is opened on first use, and as manifest and
 * message files under the sessions folder. Changes to rows go through one write queue, whose `run`
 * may answer before the change is stored, while reads go straight to the store. An update loads
 * the row, writes it against the `statusLock` it saw, and starts over from a fresh row when that
 * lock no longer fits. Message files belong to one `Transcript` per session. Listing first marks
 * sessions whose process is gone as failed, and `dispose` lets waiting writes finish before the
 * store closes.
 */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, join, win32 } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import {
  assertSafeSessionId,
  captureSdkError,
  CORE_TELEMETRY_EVENTS,
  type EngineLogger,
  findRootSession,
  formatError,
  leveledLog,
  type ProviderMessage,
  type SessionStatus,
  type TelemetryService,
} from '@loomdesk/engine-shared'
import { isSqliteBusyError, withSqliteBusyRetry, WriteQueue } from '@loomdesk/engine-shared/db'
import { getCurrentProcessIdentity, removeHalfWrittenFiles } from '@loomdesk/engine-shared/storage'
import { FileSessionStore } from './fileSessionStore.ts'
import { withOccRetry } from './occRetry.ts'
import { peekPersistedMessagesFile, readPersistedMessagesFile } from './messagesFile.ts'
import { createOwnerCheck, type DeadSession, markDeath, STALE_REASON, STALE_SOURCE } from './sessionOwner.ts'
import {
  buildManifestFromRow,
  createTitleReader,
  manifestToSessionRecord,
  readManifest,
  readRowsFromManifests,
  writeManifest,
} from './sessionManifest.ts'
import { isNonTerminalSessionStatus, NON_TERMINAL_STATUSES, type SessionRow, toSessionRecord } from './sessionRow.ts'
import { resolveSessionPath } from './sessionPath.ts'
import { type SessionStore, SqliteSessionStore } from './sessionStore.ts'
import { deriveTitleFromPrompt, normalizeTitle, withTitle } from './sessionTitle.ts'
import { Transcript } from './transcript.ts'
import type {
  RootSessionInput,
  SessionArtifacts,
  SessionManifest,
  EngineSessionRecord,
  SessionDetails,
  SessionMetadata,
  SessionService,
} from './types.ts'
import { summarizePersistedSquadmateUsage, type UsageTotals } from './usageTotals.ts'

export interface CoreSessionServiceOptions {
  /** Holds the database. It may be open in several processes. */
  databaseDir: string
  /** Holds a folder for each session, with its manifest and its transcript. */
  sessionsDir: string
  logger?: EngineLogger
  telemetry?: Pick<TelemetryService, 'capture'>
  /** Told of each session that has ended with its process. */
  onDeadSession?: (session: DeadSession) => void
}

/**
 * Counts for each status by itself: it is the default of `reconcileDeadSessions` and the cap that
 * `listSessions` puts on it.
 */
const MAX_RECONCILED = 2000

/** Of a session that waits for its first turn. */
const NO_PROCESS = 0

/** How long closing waits for another process that holds the database. */
const CLOSING_PATIENCE_MS = 3000

/**
 * Keeps sessions in a database and in files. The database decides; from the files it can be made again. While another
 * process holds the database, sessions go on: what they change is stored as soon as it lets go.
 */
export class CoreSessionService implements SessionService {
  readonly #sessionsDir: string
  readonly #logger: EngineLogger | undefined
  readonly #options: CoreSessionServiceOptions
  /**
   * Unset until the first use and again after `dispose`, so a later call chooses and opens a store
   * anew.
   */
  #openStore: SessionStore | undefined
  readonly #writes = new WriteQueue((error) =>
    this.#warn('A change of a session could not be stored.', { error: formatError(error) }),
  )
  /**
   * Callers of the same session must share one transcript, as its queue orders their work. An
   * entry stays until `deleteSession` drops it.
   */
  readonly #transcripts = new Map<string, Transcript>()

  constructor(options: CoreSessionServiceOptions) {
    this.#options = options
    this.#sessionsDir = options.sessionsDir
    this.#logger = options.logger
  }

  /**
   * When choosing throws, nothing is assigned. A database that was busy is therefore tried again
   * at the next access.
   */
  get #store(): SessionStore {
    return (this.#openStore ??= this.#chooseStore())
  }

  /**
   * Tries the database first and answers the file store only when opening fails for a reason other
   * than a lock.
   */
  #chooseStore(): SessionStore {
    const { databaseDir, sessionsDir, telemetry } = this.#options
    const database = new SqliteSessionStore({
      databaseDir,
      // Passed as a function, so the manifests are read only if the store asks for them.
      readKnownSessions: () => readRowsFromManifests(sessionsDir),
      onReplaced: (preservedPath, error) =>
        this.#warn('The database of the sessions was damaged. A new one was made from their manifests.', {
          preservedPath,
          error: formatError(error),
        }),
    })
    // Needed on both ways out: as the fallback, or as the source of changes to hand over once the
    // database is open.
    const files = new FileSessionStore(join(databaseDir, 'sessions.changes.json'), sessionsDir)
    try {
      database.open()
    } catch (error) {
      // The lock is temporary, so the file backend must not take over.
      if (isSqliteBusyError(error)) throw error
      const context = { requestedBackend: 'sqlite', fallbackBackend: 'file' }
      this.#warn('The database of the sessions cannot be used. They are kept in files alone.', {
        ...context,
        error: formatError(error),
      })
      telemetry?.capture({ event: CORE_TELEMETRY_EVENTS.SESSION.BACKEND_FALLBACK, properties: context })
      const report = { component: 'core', operation: 'session_backend.sqlite_init', severity: 'warn' } as const
      captureSdkError(telemetry, { ...report, error, handled: true, context })
      // The getter keeps this choice, so the process stays with files until `dispose`.
      return files
    }
    // A failure here must not cost the database, which is open already. The handover is tried
    // again only when a store is next chosen.
    try {
      withSqliteBusyRetry(() => files.handOver(database))
    } catch (error) {
      this.#warn('What sessions did without their database could not be taken over yet.', { error: formatError(error) })
    }
    return database
  }

  /**
   * Also takes up a session that exists: its start and prompt stay, while status, end and exit
   * code begin afresh.
   */
  async createRootSessionWithArtifacts(input: RootSessionInput): Promise<SessionArtifacts> {
    const stored = await this.getSession(input.sessionId)
    const manifestPath = this.#locateManifest(input.sessionId)
    const messagesPath = this.#locateMessages(input.sessionId)
    // The first prompt wins. A session begun with "fix the tests" and resumed with "go on" keeps
    // "fix the tests", and a derived title comes from that too.
    const prompt = stored?.prompt ?? input.prompt
    // New keys win over stored ones: { title: 'A', x: 1 } with { title: 'B' } gives { title: 'B',
    // x: 1 }.
    const metadata = { ...stored?.metadata, ...input.metadata }
    const row: SessionRow = {
      ...input,
      startedAt: stored?.startedAt ?? input.startedAt,
      prompt,
      metadata: withTitle(metadata, normalizeTitle(metadata.title) ?? deriveTitleFromPrompt(prompt)),
      status: 'running',
      statusLock: 0,
      endedAt: null,
      exitCode: null,
      isSubagent: input.isSubagent ?? input.parentSessionId !== undefined,
      messagesPath,
      updatedAt: new Date().toISOString(),
      processIdentity: getCurrentProcessIdentity(),
    }
    this.#writes.run(() => this.#store.upsertSession(row))
    // Built from the row at hand and not read back, since the row may still be waiting in the
    // queue.
    const manifest = buildManifestFromRow(row)
    // A subagent gets its manifest in the answer only, so `manifestPath` may name a file that does
    // not exist.
    if (!row.isSubagent) writeManifest(manifestPath, manifest)
    // It may be a copy of a whole transcript.
    removeHalfWrittenFiles(dirname(manifestPath))
    return { manifest, manifestPath, messagesPath }
  }

  /** Keeps a session that no process has run yet. */
  async createSession(session: EngineSessionRecord): Promise<void> {
    const { workspaceRoots: _, ...record } = session
    if (await this.getSession(record.sessionId)) throw new Error(`Session already exists: ${record.sessionId}`)
    this.#writes.run(() => this.#store.upsertSession({ ...record, statusLock: 0 }))
  }

  /**
   * Falls back to the manifest, so a session whose row is missing is still found, and
   * `createSession` refuses its id.
   */
  async getSession(sessionId: string): Promise<EngineSessionRecord | undefined> {
    const row = this.#store.getSession(sessionId)
    if (row) return toSessionRecord(row)
    const manifest = await this.readSessionManifest(sessionId)
    return manifest && manifestToSessionRecord(manifest)
  }

  async listSessions(limit = 200): Promise<EngineSessionRecord[]> {
    // At least one, and whole: 0 and -5 become 1, 2.9 becomes 2.
    const requested = Math.max(1, Math.trunc(limit))
    // Comes before the listing, so that sessions found dead already show as failed. A limit of 200
    // checks up to 1000 of each status, and 500 stops at 2000 instead of 2500.
    await this.reconcileDeadSessions(Math.min(requested * 5, MAX_RECONCILED))
    const titles = createTitleReader(this.#sessionsDir)
    return this.#store.listSessions({ limit: requested }).map((row) => {
      const title = titles(row.sessionId) ?? row.metadata?.title
      return toSessionRecord({ ...row, metadata: withTitle(row.metadata, title) })
    })
  }

  async updateSessionStatus(
    sessionId: string,
    status: SessionStatus,
    exitCode: number | null = null,
    details?: SessionMetadata,
  ): Promise<{ updated: boolean; endedAt?: string }> {
    const hasEnded = !isNonTerminalSessionStatus(status)
    const endedAt = hasEnded ? new Date().toISOString() : null
    if (hasEnded) this.#transcripts.get(sessionId)?.forget()
    // A status that is not final clears both end and exit code, so going back to running leaves
    // nothing of an earlier end.
    const changes = { status, endedAt, exitCode: hasEnded ? exitCode : null }
    const updated = this.#writes.run(() => {
      const statusLock = withOccRetry(
        () => this.#store.getSession(sessionId),
        (row) => {
          // Merged into the row just loaded, so a retry keeps what others wrote meanwhile: { a: 1
          // } with details { b: 2 } gives { a: 1, b: 2 }. Without details the metadata is left out
          // of the change.
          const metadata = details && { metadata: { ...row.metadata, ...details } }
          return this.#store.updateSession(sessionId, row.statusLock, { ...changes, ...metadata })
        },
      )
      return statusLock !== undefined
    })
    // A write that still waits gives undefined and counts as updated. Only a plain false means
    // that no row was changed.
    return updated === false ? { updated } : { updated: true, ...(endedAt && { endedAt }) }
  }

  async updateSession(input: SessionDetails): Promise<{ updated: boolean }> {
    return { updated: this.#writes.run(() => this.#changeDetails(input)) ?? true }
  }

  /**
   * Changes the row first and then the manifest. If no row was updated, the manifest stays
   * untouched.
   */
  #changeDetails({ sessionId, prompt, metadata, title }: SessionDetails): boolean {
    const updated = withOccRetry(
      () => this.#store.getSession(sessionId),
      (row) => {
        // Without a title the row's own wins, then the one in the new metadata, then one from the
        // prompt: row 'A' with metadata title 'B' stays 'A'. A title that is given, even null,
        // replaces the old one.
        const nextTitle =
          title === undefined
            ? (normalizeTitle(row.metadata?.title) ?? normalizeTitle(metadata?.title) ?? deriveTitleFromPrompt(prompt))
            : normalizeTitle(title)
        // Metadata that is given replaces the old as a whole, unlike in `updateSessionStatus`,
        // which merges.
        const statusLock = this.#store.updateSession(sessionId, row.statusLock, {
          ...(prompt !== undefined && { prompt: prompt ?? undefined }),
          metadata: withTitle(metadata === undefined ? row.metadata : metadata, nextTitle),
        })
        // Wrapped in an object because the title itself may be undefined, while a bare undefined
        // means that the update did not go through.
        return statusLock === undefined ? undefined : { title: nextTitle }
      },
    )
    if (!updated) return false

    const manifestPath = this.#locateManifest(sessionId)
    const manifest = readManifest(manifestPath)
    // A session without a manifest, such as a subagent, does not get one here.
    if (manifest) {
      // A null prompt overwrites the old one with undefined, whereas an undefined prompt leaves it
      // as it was.
      writeManifest(manifestPath, {
        ...manifest,
        ...(prompt !== undefined && { prompt: prompt ?? undefined }),
        metadata: withTitle(metadata === undefined ? manifest.metadata : metadata, updated.title),
      })
    }
    return true
  }

  async readSessionManifest(sessionId: string): Promise<SessionManifest | undefined> {
    return readManifest(this.#locateManifest(sessionId))
  }

  async findSessionArtifacts(sessionId: string): Promise<SessionArtifacts | undefined> {
    const manifest = await this.readSessionManifest(sessionId)
    const messagesPath = this.#locateMessages(sessionId)
    return manifest && { manifest, manifestPath: this.#locateManifest(sessionId), messagesPath }
  }

  async writeSessionManifest(manifestPath: string, manifest: SessionManifest): Promise<void> {
    writeManifest(manifestPath, manifest)
  }

  async readSessionMessages(sessionId: string): Promise<ProviderMessage[]> {
    return readPersistedMessagesFile(this.#locateMessages(sessionId))
  }

  async peekSessionMessages(sessionId: string): Promise<ProviderMessage[] | undefined> {
    return peekPersistedMessagesFile(this.#locateMessages(sessionId))
  }

  async summarizeUsageOfHelpers(sessionId: string): Promise<UsageTotals> {
    return summarizePersistedSquadmateUsage(this.#locateMessages(sessionId), sessionId)
  }

  /**
   * Reads the files alone and does not open the store.
   */
  listSessionManifests(): EngineSessionRecord[] {
    return readRowsFromManifests(this.#sessionsDir).map(toSessionRecord)
  }

  async persistSessionMessages(
    sessionId: string,
    messages: readonly ProviderMessage[],
    systemPrompt?: string,
  ): Promise<void> {
    await this.#getTranscript(sessionId).persist(messages, systemPrompt)
  }

  async replaceSessionMessages(sessionId: string, messages: readonly ProviderMessage[]): Promise<void> {
    await this.#getTranscript(sessionId).replace(messages)
  }

  async deleteSession(sessionId: string): Promise<{ deleted: boolean }> {
    const id = sessionId.trim()
    if (id === '') throw new Error('session id is required')
    // The id must be checked before it becomes part of a path, as that path is removed
    // recursively. A root session loses its whole folder, any other only its own two files.
    const isRoot = findRootSession(assertSafeSessionId(id)) === id
    // Where the folder is a link, the link goes and what it leads to stays.
    const paths = isRoot ? [join(this.#sessionsDir, id)] : [this.#locateManifest(id), this.#locateMessages(id)]
    // Must be asked before the removal, after which neither files nor row would be there to tell.
    const isKnown = paths.some(existsSync) || this.#store.getSession(id) !== undefined
    const removeFiles = async () => {
      for (const path of paths) await rm(path, { recursive: true, force: true })
    }
    // Where a transcript is in memory, the removal takes its turn in that queue; otherwise it runs
    // at once. If it fails, the transcript and the row both stay.
    await (this.#transcripts.get(id)?.enqueue(removeFiles) ?? removeFiles())
    this.#transcripts.delete(id)
    this.#writes.run(() => this.#store.deleteSession(id))
    return { deleted: isKnown }
  }

  async reconcileDeadSessions(limit = MAX_RECONCILED): Promise<void> {
    const isOwnerAlive = createOwnerCheck()
    // A session that no process has run has no owner that could be gone, so it is left alone.
    const isAbandoned = (row: SessionRow) =>
      row.pid !== NO_PROCESS && isNonTerminalSessionStatus(row.status) && !isOwnerAlive(row)
    for (const status of NON_TERMINAL_STATUSES) {
      for (const { sessionId } of this.#store.listSessions({ limit, status }).filter(isAbandoned)) {
        // The next write in the queue does the same.
        if (this.#writes.isWaiting) return
        // This may run much later, so it takes only the id along and loads the row again.
        this.#writes.run(() => {
          const loadAbandoned = () => {
            const row = this.#store.getSession(sessionId)
            // Another process may have ended it or gone on with it meanwhile.
            return row && isAbandoned(row) ? row : undefined
          }
          // Each retry goes through `loadAbandoned` again, so a session that was ended or taken
          // over in between is not marked.
          const failed = withOccRetry(loadAbandoned, (row) => this.#fail(row))
          if (failed) this.#copyToManifest(failed)
        })
        // There may be thousands of sessions, and each needs some writes. Others get a turn in between.
        await setImmediate()
      }
    }
  }

  async dispose(): Promise<void> {
    // Has to come before closing: a queued write that reached for `#store` afterwards would open
    // it again.
    const unstored = this.#writes.isWaiting ? await this.#writes.close(CLOSING_PATIENCE_MS) : 0
    this.#openStore?.close()
    this.#openStore = undefined
    if (unstored > 0) this.#warn('Another process held the database of the sessions for too long.', { unstored })
  }

  /**
   * Tells of the death only once the row is changed, so an attempt that lost to another writer
   * reports nothing.
   */
  #fail(row: SessionRow): SessionRow | undefined {
    const endedAt = new Date().toISOString()
    const { sessionId, pid } = row
    const death = { sessionId, pid, at: endedAt, reason: STALE_REASON, source: STALE_SOURCE }
    const metadata = { ...row.metadata, ...markDeath(death) }
    const changes = { status: 'failed', endedAt, exitCode: 1, metadata } as const
    const statusLock = this.#store.updateSession(row.sessionId, row.statusLock, changes)
    if (statusLock === undefined) return undefined
    this.#options.onDeadSession?.(death)
    return { ...row, ...changes, statusLock }
  }

  /**
   * The row is stored by now, so a manifest that cannot be written gives a warning and the other
   * sessions still get their turn.
   */
  #copyToManifest(row: SessionRow): void {
    try {
      writeManifest(this.#locateManifest(row.sessionId), buildManifestFromRow(row))
    } catch (error) {
      const { sessionId } = row
      this.#warn('The manifest of a session could not be written.', { sessionId, error: formatError(error) })
    }
  }

  /**
   * The path is settled when the transcript is made. A later change of `messagesPath` in the row
   * does not reach it.
   */
  #getTranscript(sessionId: string): Transcript {
    const transcript = this.#transcripts.get(sessionId) ?? new Transcript(sessionId, this.#locateMessages(sessionId))
    this.#transcripts.set(sessionId, transcript)
    return transcript
  }

  #locateManifest(sessionId: string): string {
    return resolveSessionPath(this.#sessionsDir, sessionId, `${assertSafeSessionId(sessionId)}.json`)
  }

  /** A row may name the file otherwise. Only the name counts: the data directory may have come from another place or system. */
  #locateMessages(sessionId: string): string {
    const id = assertSafeSessionId(sessionId)
    // The win32 variant splits at both kinds of slash: 'C:\data\s1\a.json' and '/data/s1/a.json'
    // both give 'a.json'.
    const name = win32.basename(this.#store.getSession(id)?.messagesPath ?? '')
    // For session s1 the name 's1.json' is refused, since that is its manifest and would otherwise
    // be read, or deleted, as messages.
    const isTranscript = name.endsWith('.json') && name !== `${id}.json`
    const named = isTranscript ? resolveSessionPath(this.#sessionsDir, id, name) : undefined
    // A named file counts only if it exists. Otherwise s1 gets 's1.messages.json', whether or not
    // that is there yet.
    return named && existsSync(named) ? named : resolveSessionPath(this.#sessionsDir, id, `${id}.messages.json`)
  }

  #warn(message: string, metadata: Record<string, unknown>): void {
    leveledLog(this.#logger, 'warn', message, metadata)
  }
}
