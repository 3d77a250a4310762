import { closeSync, readFileSync } from 'node:fs'
import { isRecord } from '@loomdesk/engine-shared'
import { CorruptFileError, openIfPresent, preserveCorruptFile, tellDamagedFile } from '@loomdesk/engine-shared/storage'
import type { Logger } from '../platform/index.ts'
import { normalizeRecord, type SessionRecord } from './sessionRecord.ts'

const SESSIONS_FILE_VERSION = 1

/** Another version of the application has written the file. It stays untouched. */
class UnsupportedSessionsVersionError extends Error {
  override readonly name = 'UnsupportedSessionsVersionError'

  constructor(version: unknown) {
    super(
      `sessions.json version ${JSON.stringify(version)} is not supported by this LoomDesk version (expected ${SESSIONS_FILE_VERSION}).`,
    )
  }
}

/** A record with its text in the file, by which changes are found and written without touching the other records. */
export interface StoredSession {
  readonly record: SessionRecord
  readonly text: Buffer
}

export type StoredSessions = ReadonlyMap<string, StoredSession>

export interface SessionsFile {
  /** The sessions. Of a damaged file, those that can still be read. */
  sessions: StoredSessions
  revision: number
  /** The file comes from a writer that counted no revisions. */
  legacyRevision: boolean
  isDamaged: boolean
}

export function storeSession(record: SessionRecord): StoredSession {
  return { record, text: Buffer.from(JSON.stringify(record)) }
}

/**
 * Reads the file, for a caller that holds its lock. Sessions that have not changed since `known` are the same objects
 * again. Answers nothing for a missing file. A damaged one is moved aside.
 */
export function readSessionsFile(path: string, known: StoredSessions, log: Logger): SessionsFile | undefined {
  const bytes = readIfPresent(path)
  if (!bytes) return undefined
  const lines = parseLines(bytes, known)
  if (lines) return lines
  try {
    const { sessions, ...file } = parseSessionsFile(bytes.toString())
    return {
      ...file,
      sessions: new Map(sessions.map((entry) => [entry.id, recognize(entry, known)])),
      isDamaged: false,
    }
  } catch (error) {
    if (error instanceof UnsupportedSessionsVersionError) throw error
    const preservedPath = preserveCorruptFile(path)
    if (preservedPath === null) throw new CorruptFileError(path, null, error)
    tellDamagedFile(preservedPath)
    log.error({ err: error, preservedPath }, 'The sessions file is damaged and was kept aside')
    return { sessions: parseWholeLines(bytes), revision: 0, legacyRevision: false, isDamaged: true }
  }
}

function recognize(entry: Record<string, unknown> & { id: string }, known: StoredSessions): StoredSession {
  const session = storeSession(normalizeRecord(entry))
  const same = known.get(entry.id)
  return same && session.text.equals(same.text) ? same : session
}

/** Parses the file in any form that JSON allows. */
function parseSessionsFile(raw: string): {
  sessions: (Record<string, unknown> & { id: string })[]
  revision: number
  legacyRevision: boolean
} {
  const file: unknown = JSON.parse(raw)
  const shapeError = 'sessions.json is valid JSON but not a { sessions: [...] } object'
  if (typeof file !== 'object' || file === null) throw new Error(shapeError)
  // Before the shape, of which another version may have changed anything.
  const { version, sessions, revision = 0 } = file as Record<string, unknown>
  if (version !== undefined && version !== SESSIONS_FILE_VERSION) throw new UnsupportedSessionsVersionError(version)
  if (version === undefined || !Array.isArray(sessions) || !sessions.every(hasId)) throw new Error(shapeError)
  if (!Number.isSafeInteger(revision) || (revision as number) < 0) {
    throw new Error('sessions.json has an invalid revision')
  }
  return { sessions, revision: revision as number, legacyRevision: !('revision' in file) }
}

/*
 * The file as it is written: JSON with one session a line. So a change is found by comparing bytes and written by
 * copying them, without parsing or printing thousands of sessions.
 */
const HEADER = /^\{"version":1,"revision":(\d{1,15}),"sessions":\[/
const FIRST_SEPARATOR = Buffer.from('\n')
const SEPARATOR = Buffer.from(',\n')
const FOOTER = Buffer.from('\n]}\n')

/** The memory in which the file is put together. New memory for each write would cost more than the copying. */
let scratch = Buffer.alloc(0)

/** The answer is good until the next call. */
export function formatSessionsFile(revision: number, sessions: StoredSessions): Uint8Array {
  const header = Buffer.from(`{"version":${SESSIONS_FILE_VERSION},"revision":${revision},"sessions":[`)
  let length = header.length + FOOTER.length
  for (const { text } of sessions.values()) length += SEPARATOR.length + text.length
  if (scratch.length < length) scratch = Buffer.allocUnsafe(length + 64 * 1024)

  let end = 0
  const append = (piece: Buffer) => {
    scratch.set(piece, end)
    end += piece.length
  }
  append(header)
  let separator = FIRST_SEPARATOR
  for (const { text } of sessions.values()) {
    append(separator)
    append(text)
    separator = SEPARATOR
  }
  append(FOOTER)
  return scratch.subarray(0, end)
}

/** Answers nothing for a file in another form, and for a damaged one. */
function parseLines(bytes: Buffer, known: StoredSessions): SessionsFile | undefined {
  const header = HEADER.exec(bytes.toString('latin1', 0, 80))
  if (!header || !bytes.subarray(-FOOTER.length).equals(FOOTER)) return undefined

  const expected = [...known.values()]
  const places = new Map(expected.map(({ record }, place) => [record.id, place]))
  const sessions = new Map<string, StoredSession>()
  const end = bytes.length - FOOTER.length
  let next = 0
  for (let start = header[0].length + FIRST_SEPARATOR.length; start < end;) {
    const lineEnd = bytes.indexOf('\n', start)
    const text = bytes.subarray(start, lineEnd === end ? end : lineEnd + 1 - SEPARATOR.length)
    let session = expected[next]
    if (!session || !text.equals(session.text)) {
      session = parseLine(text)
      if (!session) return undefined
      // Sessions before this one may have been removed.
      const place = places.get(session.record.id)
      next = place ?? next - 1
      const same = place === undefined ? undefined : expected[place]
      if (same && text.equals(same.text)) session = same
    }
    next++
    sessions.set(session.record.id, session)
    start = lineEnd + 1
  }
  return { sessions, revision: Number(header[1]), legacyRevision: false, isDamaged: false }
}

function parseWholeLines(bytes: Buffer): StoredSessions {
  const lines = bytes.toString().split('\n')
  const sessions = lines.map((line) => parseLine(Buffer.from(line.replace(/,$/, '')))).filter((session) => !!session)
  return new Map(sessions.map((session) => [session.record.id, session]))
}

function parseLine(text: Buffer): StoredSession | undefined {
  try {
    const entry: unknown = JSON.parse(text.toString())
    // A copy, or one small text would keep the whole file in memory.
    return hasId(entry) ? { record: normalizeRecord(entry), text: Buffer.from(text) } : undefined
  } catch (error) {
    if (error instanceof SyntaxError) return undefined
    throw error
  }
}

function hasId(entry: unknown): entry is Record<string, unknown> & { id: string } {
  return isRecord(entry) && typeof entry.id === 'string'
}

function readIfPresent(path: string): Buffer | undefined {
  const file = openIfPresent(path)
  if (file === undefined) return undefined
  try {
    return readFileSync(file)
  } finally {
    closeSync(file)
  }
}
