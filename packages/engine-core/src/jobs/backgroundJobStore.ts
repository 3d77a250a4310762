/*
 * Keeps background jobs in SQLite, along with the events that tell of their end, and turns rows
 * into records and back. The connection is opened on first use, and the tables are made or
 * extended then. A change that names a version goes through one conditional UPDATE, which touches
 * no row once that version has moved on. The finalizing methods write the job and its event in one
 * transaction, so a failure between the two keeps neither. From there an event goes from pending
 * to claimed and on to delivered or discarded, and a claim whose lease has run out can be taken
 * anew.
 */
import { join } from 'node:path'
import { type BackgroundJobStatus, type CompletionMode, type EngineLogger, leveledLog } from '@loomdesk/engine-shared'
import {
  inTransaction,
  isSqliteBusyError,
  isSqliteDamageError,
  loadSqliteDb,
  setDamagedDbAside,
  type SqliteDb,
  type SqliteRow,
  toFieldName,
  toFields,
} from '@loomdesk/engine-shared/db'
import { type BackgroundJobRecord, isActive } from './backgroundJob.ts'

/** Tells a session how one of its jobs has ended. It waits here until the session has it. */
export interface CompletionEvent {
  eventId: string
  jobId: string
  sessionId: string
  status: BackgroundJobStatus
  deliveryMode: CompletionMode
  payload: string
  createdAt: number
}

/**
 * The SQL twin of `isActive`, which leaves ended jobs out before their rows are read. Both have to
 * name the same statuses, or the lists and `assertTransition` would disagree about which jobs are
 * over.
 */
const IS_ACTIVE = "status IN ('queued', 'running')"

/**
 * The jobs of all sessions with their completion events, in one file. Several processes may have it open: each change names
 * the version that it has seen, and of two changes of one version the second is refused.
 *
 * Other parts of the application keep rows of other kinds here, which no job may touch.
 */
export class BackgroundJobStore {
  readonly #path: string
  readonly #logger: EngineLogger | undefined
  #db: SqliteDb | undefined

  constructor(dataDir: string, logger?: EngineLogger) {
    this.#path = join(dataDir, 'background-jobs.db')
    this.#logger = logger
  }

  getDb(): SqliteDb {
    // The constructor touches no disk: the file is opened here, on first use. After `close` the
    // next call simply opens it again.
    this.#db ??= this.#open()
    return this.#db
  }

  /** Whether another program keeps the database locked. Answers at once, where all else here waits for seconds. */
  isLocked(): boolean {
    // A connection of its own, since the shared one is opened with the default patience. An error
    // other than a busy one answers false, as it tells nothing about a lock.
    const db = loadSqliteDb(this.#path, { patienceMs: 0 })
    try {
      inTransaction(db, () => {})
      return false
    } catch (error) {
      return isSqliteBusyError(error)
    } finally {
      db.close()
    }
  }

  close(): void {
    this.#db?.close()
    this.#db = undefined
  }

  #open(): SqliteDb {
    try {
      return openDb(this.#path)
    } catch (error) {
      // Only damage leads to a new file. A busy database, for one, is thrown on, because setting a
      // sound file aside would make its jobs vanish from view. The second `openDb` has no such
      // net, so its error reaches the caller.
      if (!isSqliteDamageError(error)) throw error
      const preservedPath = setDamagedDbAside(this.#path, error)
      const facts = { err: error, file: this.#path, preservedPath }
      leveledLog(this.#logger, 'error', 'The database of jobs is damaged and starts anew', facts)
      return openDb(this.#path)
    }
  }

  /** Answers false when there is a job with this id. */
  insertIfAbsent(record: BackgroundJobRecord): boolean {
    return this.#insert(record, 'NOTHING')
  }

  /** Stores the job as it is given, whatever others have made of it. */
  upsert(record: BackgroundJobRecord): void {
    // `excluded` is the row that the insert brought, so the version is also taken as given and not
    // counted up. Updating in place keeps the rowid, which `list` needs for its order; a REPLACE
    // would delete the row and number it anew.
    this.#insert(record, `UPDATE SET ${COLUMNS.map((column) => `${column} = excluded.${column}`).join(', ')}`)
  }

  get(jobId: string): BackgroundJobRecord | undefined {
    return this.#select('WHERE job_id = ?', jobId)[0]
  }

  findByIdempotency(sessionId: string, idempotencyKey: string): BackgroundJobRecord | undefined {
    return this.#select('WHERE session_id = ? AND idempotency_key = ?', sessionId, idempotencyKey)[0]
  }

  /** Newest first. */
  list(sessionId: string, includeTerminal = true): BackgroundJobRecord[] {
    const which = includeTerminal ? '' : `AND ${IS_ACTIVE}`
    // Of two jobs made in the same millisecond, the one inserted later comes first, thanks to the
    // rowid.
    return this.#select(`WHERE session_id = ? ${which} ORDER BY created_at DESC, rowid DESC`, sessionId)
  }

  listAll(includeTerminal = true): BackgroundJobRecord[] {
    return this.#select(`${includeTerminal ? '' : `WHERE ${IS_ACTIVE}`} ORDER BY created_at`)
  }

  /** Answers false when somebody else has changed the job meanwhile. Pass the whole record: what it lacks is removed. */
  compareAndSwap(jobId: string, expectedVersion: number, next: BackgroundJobRecord): boolean {
    // Throws for an unknown job and for a forbidden transition, even if the version is stale as
    // well. The version itself is compared inside the UPDATE, so a change that slips in after this
    // read makes the answer false instead of being overwritten.
    assertTransition(this.#require(jobId).status, next.status)
    return this.#update(jobId, expectedVersion, next, CHANGING_COLUMNS)
  }

  /** Ends a job and stores its completion event. Answers nothing when somebody else has changed the job meanwhile. */
  finalizeIfVersion(
    record: BackgroundJobRecord,
    expectedVersion: number,
    payload: string,
  ): CompletionEvent | undefined {
    return inTransaction(this.getDb(), () => {
      const stored = this.#require(record.jobId)
      if (stored.version !== expectedVersion) return undefined
      assertTransition(stored.status, record.status)
      // Metadata is left as stored, so whatever `record` holds there is not written.
      // `compareAndSwap` is the way to change it.
      const columns = CHANGING_COLUMNS.filter((column) => column !== 'metadata_json')
      if (!this.#update(record.jobId, expectedVersion, record, columns)) return undefined
      return this.enqueueCompletion(record, payload)
    })
  }

  /** Like `finalizeIfVersion`, but overwrites whatever others have stored of the job. */
  finalize(record: BackgroundJobRecord, payload: string): CompletionEvent {
    return inTransaction(this.getDb(), () => {
      this.upsert(record)
      return this.enqueueCompletion(record, payload)
    })
  }

  /** There is one for each job: a second one is dropped. */
  enqueueCompletion(record: BackgroundJobRecord, payload: string): CompletionEvent {
    const { jobId, sessionId, status, completionMode: deliveryMode } = record
    // Derived from the job alone, so a second attempt for job `old` yields `background-job:old`
    // again and meets the row that is there.
    const eventId = `background-job:${jobId}`
    const event: CompletionEvent = { eventId, jobId, sessionId, status, deliveryMode, payload, createdAt: Date.now() }
    this.getDb()
      .prepare(
        `INSERT OR IGNORE INTO background_job_events
          (event_id, job_id, session_id, status, delivery_mode, payload, created_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(eventId, jobId, sessionId, status, deliveryMode, payload, event.createdAt)
    // This is the event as built here, also when the insert was ignored because the job already
    // had one. The stored row then keeps its first status, payload and time.
    return event
  }

  /** Claims the oldest completion event that is not delivered. After the lease it can be claimed again. */
  claimCompletion(leaseMs = 30_000): CompletionEvent | undefined {
    const db = this.getDb()
    const now = Date.now()
    // Claimed at 1000 with a lease of 30000, an event is held until 31000 and is free again from
    // 31001 on, as the comparison is strict.
    const claimable = "(state = 'pending' OR (state = 'claimed' AND lease_until < ?))"
    const row = db.prepare(`SELECT * FROM background_job_events WHERE ${claimable} ORDER BY created_at`).get(now)
    if (!row) return undefined
    const claim = `UPDATE background_job_events SET state = 'claimed', lease_until = ?, attempts = attempts + 1
      WHERE event_id = ? AND ${claimable}`
    // The condition is repeated because another process may have claimed the same row since it was
    // read. The UPDATE then changes nothing and the answer is undefined, so undefined can also
    // mean a lost race, not just that no event is waiting.
    const { changes } = db.prepare(claim).run(now + leaseMs, String(row.event_id), now)
    return changes === 1 ? toEvent(row) : undefined
  }

  hasUndeliveredCompletions(): boolean {
    const sql = "SELECT 1 FROM background_job_events WHERE state IN ('pending', 'claimed') LIMIT 1"
    return this.getDb().prepare(sql).get() !== null
  }

  /** The completion events of a session's jobs, delivered or not. */
  listCompletions(sessionId: string): CompletionEvent[] {
    const sql = 'SELECT * FROM background_job_events WHERE session_id = ? ORDER BY created_at'
    return this.getDb().prepare(sql).all(sessionId).map(toEvent)
  }

  markCompletionDelivered(eventId: string): void {
    this.#settle(eventId, 'delivered')
  }

  markCompletionDiscarded(eventId: string, reason: string): void {
    this.#settle(eventId, 'discarded', reason)
  }

  /** It can be claimed again when the lease has passed. */
  markCompletionFailed(eventId: string, message: string): void {
    this.#settle(eventId, 'claimed', message)
  }

  /** Removes jobs with their completion events, for a deleted session. */
  remove(jobIds: readonly string[]): void {
    const db = this.getDb()
    inTransaction(db, () => {
      // Events go first because their `job_id` refers to the jobs table: where foreign keys are
      // enforced, a job that still has an event could not be deleted. Ids without rows do no harm.
      for (const table of ['background_job_events', 'background_jobs']) {
        const statement = db.prepare(`DELETE FROM ${table} WHERE job_id = ?`)
        for (const jobId of jobIds) statement.run(jobId)
      }
    })
  }

  /**
   * Answers whether a row was written. With `NOTHING` a known job id gives zero changes and so
   * false; the conflict clause covers only `job_id`, and a missing required field still throws.
   */
  #insert(record: BackgroundJobRecord, onConflict: string): boolean {
    const places = COLUMNS.map(() => '?').join(', ')
    const sql = `INSERT INTO background_jobs (${COLUMNS.join(', ')}) VALUES (${places})
      ON CONFLICT (job_id) DO ${onConflict}`
    const row = toRow(record)
    // Names and values both follow the order of `COLUMNS`. What the record lacks is bound as an
    // explicit null, so a column's DEFAULT does not step in for it, and an upsert clears the old
    // value.
    const values = COLUMNS.map((column) => row[column] ?? null)
    return (
      this.getDb()
        .prepare(sql)
        .run(...values).changes === 1
    )
  }

  #select(condition: string, ...values: string[]): BackgroundJobRecord[] {
    return this.getDb()
      .prepare(`SELECT * FROM background_jobs ${condition}`)
      .all(...values)
      .map(fromRow)
  }

  #require(jobId: string): BackgroundJobRecord {
    const record = this.get(jobId)
    if (!record) throw new Error(`unknown background job ${jobId}`)
    return record
  }

  /**
   * Writes only the given columns, and only if the stored version is still the expected one. The
   * new version is counted from `expectedVersion`, whatever `next.version` says: expecting 3
   * stores 4. The bound values have to keep the order of the placeholders, with the version first
   * and the two conditions last.
   */
  #update(jobId: string, expectedVersion: number, next: BackgroundJobRecord, columns: readonly string[]): boolean {
    const sql = `UPDATE background_jobs SET version = ?, ${columns.map((column) => `${column} = ?`).join(', ')}
      WHERE job_id = ? AND version = ?`
    const row = toRow(next)
    const values = columns.map((column) => row[column] ?? null)
    return (
      this.getDb()
        .prepare(sql)
        .run(expectedVersion + 1, ...values, jobId, expectedVersion).changes === 1
    )
  }

  /**
   * Leaves `lease_until` and `attempts` alone. That is why a failed event, put back as claimed,
   * stays out of reach until its present lease ends. Without a message the last error is cleared.
   */
  #settle(eventId: string, state: string, message: string | null = null): void {
    this.getDb()
      .prepare('UPDATE background_job_events SET state = ?, last_error = ? WHERE event_id = ?')
      .run(state, message, eventId)
  }
}

/**
 * An active job may take any status, its present one included, except that a running job cannot go
 * back to queued. An ended job takes none: passed to passed is reported as already terminal,
 * passed to running as illegal.
 */
function assertTransition(previous: BackgroundJobStatus, next: BackgroundJobStatus): void {
  if (isActive({ status: previous }) && (next !== 'queued' || previous === 'queued')) return
  if (next === previous) throw new Error(`background job is already terminal: ${previous}`)
  throw new Error(`illegal background job transition: ${previous} -> ${next}`)
}

/**
 * The keys serve as column names in the SQL and, through `toFieldName`, lead to the fields of the
 * record. A new column belongs in `LATER_COLUMNS`, since `CREATE TABLE IF NOT EXISTS` does not
 * alter a table that exists.
 */
const FIRST_COLUMNS = {
  job_id: 'TEXT PRIMARY KEY',
  session_id: 'TEXT NOT NULL',
  name: 'TEXT NOT NULL',
  kind: 'TEXT NOT NULL',
  version: 'INTEGER NOT NULL DEFAULT 0',
  status: 'TEXT NOT NULL',
  created_at: 'INTEGER NOT NULL',
  started_at: 'INTEGER',
  ended_at: 'INTEGER',
  duration_ms: 'INTEGER',
  exit_code: 'INTEGER',
  cwd: 'TEXT',
  command: 'TEXT',
  args_json: 'TEXT',
  timeout_ms: 'INTEGER',
  log_path: 'TEXT',
  stdout_tail: 'TEXT',
  stderr_tail: 'TEXT',
  summary: 'TEXT',
  error: 'TEXT',
  completion_mode: 'TEXT NOT NULL',
  idempotency_key: 'TEXT',
  pid: 'INTEGER',
  metadata_json: 'TEXT',
}

/** Files of earlier versions may lack them, and some of those above. */
const LATER_COLUMNS = {
  remote_host: 'TEXT',
  remote_cwd: 'TEXT',
  tmux_session: 'TEXT',
  remote_exit_code_path: 'TEXT',
  remote_log_path: 'TEXT',
  last_verified_at: 'INTEGER',
  remote_diagnostic: 'TEXT',
  remote_heartbeat_path: 'TEXT',
}

/**
 * Inserts take their columns from here. A column that updates should write as well has to be named
 * in `CHANGING_COLUMNS` too.
 */
const COLUMNS = Object.keys({ ...FIRST_COLUMNS, ...LATER_COLUMNS })

/** The columns that an update writes. The others stay as they were when the job was made. */
const CHANGING_COLUMNS = [
  'status started_at ended_at duration_ms exit_code stdout_tail stderr_tail summary error pid',
  'last_verified_at remote_diagnostic metadata_json',
].flatMap((names) => names.split(' '))

/**
 * UNIQUE on `job_id` is what limits a job to one event. The insert names neither `state` nor
 * `attempts`, so a new event starts as pending with no attempts.
 */
const EVENT_COLUMNS = {
  event_id: 'TEXT PRIMARY KEY',
  job_id: 'TEXT NOT NULL UNIQUE REFERENCES background_jobs (job_id)',
  session_id: 'TEXT NOT NULL',
  status: 'TEXT NOT NULL',
  delivery_mode: 'TEXT NOT NULL',
  payload: 'TEXT NOT NULL',
  state: "TEXT NOT NULL DEFAULT 'pending'",
  lease_until: 'INTEGER',
  attempts: 'INTEGER NOT NULL DEFAULT 0',
  last_error: 'TEXT',
  created_at: 'INTEGER NOT NULL',
}

function openDb(path: string): SqliteDb {
  const db = loadSqliteDb(path)
  try {
    createTables(db)
    return db
  } catch (error) {
    // Closed before the error goes on, so that no open handle is left on a file which `#open` may
    // be about to set aside.
    db.close()
    throw error
  }
}

function createTables(db: SqliteDb): void {
  // These are the columns that an existing table may lack. SQLite adds a NOT NULL column to a
  // table with rows only if it has a default other than null, which `version` and `attempts` do.
  const { version, metadata_json, duration_ms } = FIRST_COLUMNS
  const { attempts, last_error } = EVENT_COLUMNS
  inTransaction(db, () => {
    createTable(db, 'background_jobs', FIRST_COLUMNS, { version, ...LATER_COLUMNS, metadata_json, duration_ms })
    createTable(db, 'background_job_events', EVENT_COLUMNS, { attempts, last_error })
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_background_jobs_session ON background_jobs (session_id, created_at);
      CREATE INDEX IF NOT EXISTS idx_background_job_events_claim ON background_job_events (state, lease_until);
      CREATE INDEX IF NOT EXISTS idx_background_job_events_session ON background_job_events (session_id, created_at);
    `)
  })
}

function createTable(
  db: SqliteDb,
  table: string,
  columns: Readonly<Record<string, string>>,
  added: Readonly<Record<string, string>>,
): void {
  const definitions = Object.entries(columns).map(([name, type]) => `${name} ${type}`)
  db.exec(`CREATE TABLE IF NOT EXISTS ${table} (${definitions.join(', ')})`)
  // Read after the CREATE, so new and old files take the same path: a new jobs table gets its
  // later columns through ALTER as well. Their order may thus differ between files, and statements
  // must name columns instead of counting on positions.
  const present = new Set(
    db
      .prepare(`PRAGMA table_info(${table})`)
      .all()
      .map((row) => row.name),
  )
  for (const [name, type] of Object.entries(added)) {
    if (!present.has(name)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${type}`)
  }
}

/**
 * Flattens `process` into two columns and metadata into JSON. A job without a process gets a null
 * command but `[]` as its arguments, so the command alone tells `fromRow` whether there was a
 * process. Fields that have no column are dropped.
 */
function toRow({ process, metadata, ...fields }: BackgroundJobRecord): SqliteRow {
  const values: Record<string, unknown> = {
    ...fields,
    command: process?.command,
    argsJson: JSON.stringify(process?.args ?? []),
    metadataJson: metadata && JSON.stringify(metadata),
  }
  return Object.fromEntries(COLUMNS.map((column) => [column, values[toFieldName(column)]])) as SqliteRow
}

function fromRow({ command, args_json, metadata_json, ...columns }: SqliteRow): BackgroundJobRecord {
  // Null columns become absent fields. Only null is filtered, so an exit code of 0 survives.
  const known = Object.fromEntries(Object.entries(columns).filter(([, value]) => value !== null))
  return {
    ...(toFields(known) as unknown as BackgroundJobRecord),
    ...(typeof command === 'string' && {
      process: { command, args: JSON.parse(String(args_json ?? '[]')) as string[] },
    }),
    ...(typeof metadata_json === 'string' && { metadata: JSON.parse(metadata_json) as Record<string, unknown> }),
  }
}

/**
 * Drops the columns that serve delivery only, so a claimed event looks the same as one that was
 * just built.
 */
function toEvent(row: SqliteRow): CompletionEvent {
  const { state: _, lease_until: __, attempts: ___, last_error: ____, ...columns } = row
  return toFields(columns) as unknown as CompletionEvent
}
