/*
 * Keeps session changes in one JSON file and lays them over what the manifests on disk tell. Reads
 * look among the changed rows first and then at the manifests; writes go through `changeSync`,
 * whose callback gets the stored value and returns the next one. `handOver` replays deletions and
 * rows into another store and then empties the notes.
 */
import { existsSync } from 'node:fs'
import { isRecord, makeSubSessionId } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { readRowFromManifest, readRowsFromManifests } from './sessionManifest.ts'
import type { SessionRow } from './sessionRow.ts'
import type { SessionChanges, SessionStore } from './sessionStore.ts'

/**
 * Only `sessionId` is checked, so a row read from the file may lack other fields that `SessionRow`
 * promises.
 */
const isRow = (value: unknown): value is SessionRow => isRecord(value) && typeof value.sessionId === 'string'

const Changes = z.object({
  version: z.literal(1),
  /** As they are now. */
  rows: z.array(z.custom<SessionRow>(isRow)),
  deleted: z.array(z.object({ sessionId: z.string(), at: z.string() })),
})
type Changes = z.infer<typeof Changes>

/**
 * Shared as a value, so changes must build new lists, as `put` and `deleteSession` do, and never
 * push into these.
 */
const NONE: Changes = { version: 1, rows: [], deleted: [] }

/**
 * Stands in while the database of the sessions cannot be opened. It knows them from their manifests, and notes what has
 * changed since, which the database takes over once it opens again.
 */
export class FileSessionStore implements SessionStore {
  readonly #path: string
  readonly #sessionsDir: string
  readonly #file: StoredFile<Changes>

  constructor(path: string, sessionsDir: string) {
    this.#path = path
    this.#sessionsDir = sessionsDir
    this.#file = new StoredFile(path, { schema: Changes, empty: NONE, mode: 0o600 })
  }

  getSession(sessionId: string): SessionRow | undefined {
    return this.#find(this.#file.read(), sessionId)
  }

  listSessions({ limit, status }: Parameters<SessionStore['listSessions']>[0]): SessionRow[] {
    const { rows } = this.#file.read()
    // A session that is both in the file and in a manifest is listed once, with the row of the
    // file.
    const changed = new Set(rows.map(({ sessionId }) => sessionId))
    const others = readRowsFromManifests(this.#sessionsDir).filter(({ sessionId }) => !changed.has(sessionId))
    return [...rows, ...others]
      .filter((row) => status === undefined || row.status === status)
      .toSorted((a, b) => Date.parse(b.startedAt) - Date.parse(a.startedAt))
      .slice(0, limit)
  }

  upsertSession(row: SessionRow): void {
    this.#file.changeSync((changes) => {
      const known = this.#find(changes, row.sessionId)
      // The lock goes up from the known row and not from the caller's: with 4 known, 5 is stored
      // whatever `row` carries. A writer that still expects 4 then fails in `updateSession`.
      return put(changes, { ...row, statusLock: known ? known.statusLock + 1 : row.statusLock })
    })
  }

  /**
   * Answers the new lock, or undefined when the session is unknown or its lock differs. The result
   * leaves the callback through `statusLock`, which works because `changeSync` runs it before
   * returning.
   */
  updateSession(sessionId: string, expectedStatusLock: number, changes: SessionChanges): number | undefined {
    let statusLock: number | undefined
    this.#file.changeSync((stored) => {
      const row = this.#find(stored, sessionId)
      if (row?.statusLock !== expectedStatusLock) return stored
      statusLock = expectedStatusLock + 1
      // The lock and the time come last, so `changes` cannot override them.
      return put(stored, { ...row, ...changes, statusLock, updatedAt: new Date().toISOString() })
    })
    return statusLock
  }

  deleteSession(sessionId: string): void {
    const prefix = makeSubSessionId(sessionId, '')
    // Sub-sessions go with their root, and their own deletion notes are folded into the single one
    // for `sessionId`.
    const isDeleted = (id: string) => id === sessionId || id.startsWith(prefix)
    this.#file.changeSync(({ rows, deleted, ...rest }) => ({
      ...rest,
      rows: rows.filter((row) => !isDeleted(row.sessionId)),
      deleted: [...deleted.filter((entry) => !isDeleted(entry.sessionId)), { sessionId, at: new Date().toISOString() }],
    }))
  }

  close(): void {}

  /** Lets a database follow in what has changed without it. What it has heard of since counts more. */
  handOver(store: SessionStore): void {
    if (!existsSync(this.#path)) return
    // Deletions go before rows, so a sub-session noted again after its root was deleted is written
    // last. `NONE` is returned after all passes; if the store throws, the callback yields no
    // emptied value.
    this.#file.changeSync(({ rows, deleted }) => {
      for (const { sessionId, at } of deleted) {
        if (isOlder(store.getSession(sessionId), at)) store.deleteSession(sessionId)
      }
      for (const row of rows) if (isOlder(store.getSession(row.sessionId), row.updatedAt)) store.upsertSession(row)
      // The database may be an older copy.
      for (const row of readRowsFromManifests(this.#sessionsDir)) {
        if (!store.getSession(row.sessionId)) store.upsertSession(row)
      }
      return NONE
    })
  }

  #find({ rows }: Changes, sessionId: string): SessionRow | undefined {
    // A session without a changed row comes from its manifest, so its first update copies it into
    // the file.
    return rows.find((row) => row.sessionId === sessionId) ?? readRowFromManifest(this.#sessionsDir, sessionId)
  }
}

function put({ rows, deleted, ...rest }: Changes, row: SessionRow): Changes {
  // Taking the id out of both lists keeps it from being noted as changed and deleted at once.
  const isOther = ({ sessionId }: { sessionId: string }) => sessionId !== row.sessionId
  return { ...rest, rows: [...rows.filter(isOther), row], deleted: deleted.filter(isOther) }
}

function isOlder(row: SessionRow | undefined, at: string): boolean {
  // Compares as text, which orders ISO times in UTC of equal length. At equal times the note wins,
  // and a missing row counts as older.
  return !row || row.updatedAt <= at
}
