import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { assertSafeSessionId } from '@loomdesk/engine-shared'
import { hasErrorCode, withFileLockSync } from '@loomdesk/engine-shared/storage'
import { localizedError, type EventEnvelope } from '@loomdesk/ipc'
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { Logger } from '../platform/index.ts'
import { readLocked, writeConfirmed } from './durableRecord.ts'
import { restoreSessions } from './restoreSessions.ts'
import { type SessionRecord, toSummary } from './sessionRecord.ts'
import {
  formatSessionsFile,
  readSessionsFile,
  type StoredSession,
  type StoredSessions,
  storeSession,
} from './sessionsFile.ts'

/** An edit conflicts with a newer one of another process. */
class SessionPersistenceConflictError extends Error {
  override readonly name = 'SessionPersistenceConflictError'
  readonly sessionIds: string[]

  constructor(sessionIds: readonly string[]) {
    super(
      `Cannot persist sessions because another LoomDesk process changed: ${sessionIds.join(', ')}. The durable version was reloaded; retry the operation.`,
    )
    this.sessionIds = [...sessionIds]
  }
}

export type SessionFields = Partial<Omit<SessionRecord, 'id'>>

export interface SessionStoreNeeds {
  dataDir: string
  /** Told of every change that another process has made. Changes made here are for the caller to announce. */
  broadcast(event: EventEnvelope<'session-state'>): void
  now(): number
  log: Logger
}

/**
 * The records of all sessions, kept in `sessions.json`, which several processes share.
 *
 * A change is on the disk when its call returns, and has not happened at all when the call throws: there is nothing to
 * persist afterwards and nothing to restore. Each call first takes in what other processes have written.
 */
export class SessionStore {
  readonly #needs: SessionStoreNeeds
  readonly #path: string
  #sessions: StoredSessions = new Map()
  #revision = 0
  /** The file as last read or written. */
  #mark: string | undefined

  /**
   * Fails when the file cannot be read or belongs to a newer version. A damaged one is moved aside, and every session
   * whose conversation is there is listed again.
   */
  constructor(needs: SessionStoreNeeds) {
    this.#needs = needs
    this.#path = join(needs.dataDir, 'sessions.json')
    readLocked(this.#path, () => this.#load())
  }

  requireRecord(sessionId: string): SessionRecord {
    return requireSession(this.#sessions, sessionId).record
  }

  /** Answers the record as this process last saw it. */
  rawRecord(sessionId: string): SessionRecord | undefined {
    return this.#sessions.get(sessionId)?.record
  }

  /** All records, as this process last saw them. */
  records(): SessionRecord[] {
    return Array.from(this.#sessions.values(), ({ record }) => record)
  }

  /** Newest first. */
  list(includeArchived = false): SessionSummary[] {
    this.refreshSessionsFromDisk()
    return this.records()
      .filter(({ archived }) => includeArchived || !archived)
      .toSorted((a, b) => b.updatedAt - a.updatedAt)
      .map(toSummary)
  }

  /** The projects of all sessions, archived ones included. */
  listProjectPaths(): string[] {
    return this.list(true).map(({ projectPath }) => projectPath)
  }

  get(sessionId: string): SessionSummary | null {
    this.refreshSessionsFromDisk()
    const record = this.rawRecord(sessionId)
    return record ? toSummary(record) : null
  }

  add(record: SessionRecord): void {
    assertSafeSessionId(record.id)
    this.#change((sessions) => {
      if (sessions.has(record.id)) throw new SessionPersistenceConflictError([record.id])
      sessions.set(record.id, storeSession(record))
    })
  }

  /**
   * Stores what a person has decided while looking at a session, such as its title. Fails with a
   * `SessionPersistenceConflictError` when another process has meanwhile given one of these fields another value.
   */
  set(sessionId: string, fields: SessionFields): SessionRecord {
    const seen = this.requireRecord(sessionId)
    return this.update(sessionId, (newest) => {
      if (newest !== seen && haveDiverged(seen, newest, fields)) throw new SessionPersistenceConflictError([sessionId])
      return fields
    })
  }

  /**
   * Stores what follows from the newest record, such as a sum: `change` gets that record and answers the fields to
   * replace. Fields that are undefined are removed. It never conflicts.
   */
  update(sessionId: string, change: (newest: SessionRecord) => SessionFields): SessionRecord {
    this.#change((sessions) => applyChange(sessions, requireSession(sessions, sessionId), change))
    return this.requireRecord(sessionId)
  }

  setSessionMetadata(sessionId: string, patch: Readonly<Record<string, unknown>>): void {
    this.update(sessionId, ({ metadata }) => ({ metadata: { ...metadata, ...patch }, updatedAt: this.#needs.now() }))
  }

  /** Removes a record, whatever others have changed in it, and says so to all interfaces. */
  remove(sessionId: string): void {
    let removed: SessionRecord | undefined
    this.#change((sessions) => {
      removed = sessions.get(sessionId)?.record
      sessions.delete(sessionId)
    })
    if (removed) this.#announceClosed(removed)
  }

  /** Takes in what other processes have written. Costs next to nothing while they have not; `force` reads regardless. */
  refreshSessionsFromDisk(force = false): void {
    if (force || markOf(this.#path) !== this.#mark) this.#withNewest(() => {}, force)
  }

  /** Asks the disk alone, and fails when there is no file to ask. */
  sessionExistsDurably(sessionId: string): boolean {
    return this.#withNewest((isFilePresent) => {
      if (!isFilePresent) throw new Error('Cannot reconcile a deletion intent without sessions.json.')
      return this.#sessions.has(sessionId)
    }, true)
  }

  #load(): void {
    const file = readSessionsFile(this.#path, this.#sessions, this.#needs.log)
    if (!file) return
    if (file.isDamaged) {
      // They stand also when they cannot be written yet: the next change writes them.
      this.#sessions = restoreSessions(this.#needs.dataDir, file.sessions)
      if (this.#sessions.size > 0) this.#write(this.#sessions)
      return
    }
    this.#sessions = file.sessions
    this.#revision = file.revision
    this.#mark = markOf(this.#path)
    if (file.legacyRevision) this.#write(file.sessions)
  }

  #change(edit: (sessions: Map<string, StoredSession>) => void): void {
    this.#withNewest(() => {
      const sessions = new Map(this.#sessions)
      edit(sessions)
      if (!isSame(sessions, this.#sessions)) this.#write(sessions)
    })
  }

  #write(sessions: StoredSessions): void {
    writeConfirmed(this.#path, formatSessionsFile(this.#revision + 1, sessions))
    this.#revision++
    this.#sessions = sessions
    this.#mark = markOf(this.#path)
  }

  #withNewest<T>(section: (isFilePresent: boolean) => T, force = false): T {
    const before = this.#sessions
    let newest = before
    try {
      return withFileLockSync(this.#path, () => {
        const isFilePresent = this.#readNewest(force)
        newest = this.#sessions
        return section(isFilePresent)
      })
    } finally {
      if (newest !== before) this.#announceChanges(before, newest)
    }
  }

  /**
   * A lost or damaged file says nothing about the sessions: what this process knows of them stands, and its next change
   * writes it again.
   */
  #readNewest(force: boolean): boolean {
    const mark = markOf(this.#path)
    if (!force && mark === this.#mark) return mark !== undefined
    const file = readSessionsFile(this.#path, this.#sessions, this.#needs.log)
    if (!file || file.isDamaged) {
      this.#mark = undefined
      return false
    }
    this.#mark = mark
    this.#sessions = file.sessions
    this.#revision = file.revision
    return true
  }

  #announceChanges(before: StoredSessions, newest: StoredSessions): void {
    for (const [sessionId, session] of newest) {
      const previous = before.get(sessionId)
      if (session === previous) continue
      const { id: _, ...summary } = toSummary(session.record)
      this.#needs.broadcast({
        kind: 'session-state',
        sessionId,
        payload: { previous: previous?.record.state ?? summary.state, ...summary },
      })
    }
    for (const [sessionId, { record }] of before) if (!newest.has(sessionId)) this.#announceClosed(record)
  }

  #announceClosed({ id, state, title }: SessionRecord): void {
    this.#needs.broadcast({
      kind: 'session-state',
      sessionId: id,
      payload: { previous: state, state: 'closed', pendingApproval: false, title },
    })
  }
}

function requireSession(sessions: StoredSessions, sessionId: string): StoredSession {
  const session = sessions.get(sessionId)
  if (!session) throw localizedError(`Unknown session: ${sessionId}`, 'sessionRefusal.unknown')
  return session
}

function applyChange(
  sessions: Map<string, StoredSession>,
  { record, text }: StoredSession,
  change: (newest: SessionRecord) => SessionFields,
): void {
  const changed = storeSession({ ...record, ...change(record) })
  if (!changed.text.equals(text)) sessions.set(record.id, changed)
}

/** Whether another process has given one of the fields a value that is neither the seen nor the wanted one. */
function haveDiverged(seen: SessionRecord, newest: SessionRecord, wanted: SessionFields): boolean {
  return (Object.keys(wanted) as (keyof SessionFields)[]).some(
    (field) =>
      // Every change sets the time.
      field !== 'updatedAt' &&
      !isDeepStrictEqual(newest[field], seen[field]) &&
      !isDeepStrictEqual(newest[field], wanted[field]),
  )
}

function isSame(sessions: StoredSessions, others: StoredSessions): boolean {
  return sessions.size === others.size && sessions.entries().every(([id, session]) => others.get(id) === session)
}

/**
 * Differs after every write. The beginning of the file is part of it, for there stands the revision: two quick writes
 * may leave the same size, time and inode.
 */
function markOf(path: string): string | undefined {
  let fd: number
  try {
    fd = openSync(path, 'r')
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  }
  try {
    const { ino, size, mtimeNs } = fstatSync(fd, { bigint: true })
    const beginning = Buffer.alloc(64)
    readSync(fd, beginning)
    return `${ino} ${size} ${mtimeNs} ${beginning.toString('latin1')}`
  } finally {
    closeSync(fd)
  }
}
