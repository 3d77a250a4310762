import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { loadSqliteDb, type SqliteDb } from '@loomdesk/engine-shared/db'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import {
  type ExternalConversation,
  type ExternalMessage,
  type ImportSource,
  matchesQuery,
  titleFrom,
} from './conversation.ts'
import { readRecordLines } from './recordLines.ts'

const codexHome = () => process.env.CODEX_HOME || join(homedir(), '.codex')
const historyFile = () => join(codexHome(), 'thread_history_1.sqlite')

/** Codex conversations whose title or id holds the query, newest first. */
export async function searchCodexSessions(query?: string, limit = 20): Promise<ImportSource[]> {
  if (!existsSync(historyFile())) return []
  const [names, recordings] = await Promise.all([readThreadNames(), findRecordings()])
  const found = new Map<string, ImportSource>()
  using history = openHistory()
  for (const { id: recordingId, updatedAt } of history.listRecordings()) {
    if (found.size === limit) break
    const id = recordings.get(recordingId)?.threadId ?? recordingId
    // What came before a question that was taken back is an older recording of the same thread.
    if (found.has(id)) continue
    const { folder: projectPath, parts } = await findParts(id, recordings)
    const title = names.get(id) ?? history.findTitle(parts)
    if (title === undefined || !matchesQuery(query, [id, title])) continue
    found.set(id, { source: 'codex', id, title, projectPath, updatedAt: new Date(updatedAt).toISOString() })
  }
  return [...found.values()]
}

export async function extractCodexMessages(threadId: string): Promise<ExternalConversation> {
  const file = historyFile()
  if (!existsSync(file)) throw new Error(`Codex database not found at ${file}`)
  const [names, recordings] = await Promise.all([readThreadNames(), findRecordings()])
  const { folder, parts } = await findParts(threadId, recordings)
  using history = openHistory()
  const items = parts.flatMap((part) => history.readItems(part))
  if (items.length === 0) throw new Error(`No messages found for Codex thread: ${threadId}`)
  const messages = items.flatMap(readItem)
  return { title: names.get(threadId) ?? history.findTitle(parts), folder, messages }
}

/** A stretch of a thread: all that a recording holds before the given place. */
interface ThreadPart {
  recordingId: string
  end: number
}

function openHistory() {
  const db = loadSqliteDb(historyFile(), { readOnly: true })
  return {
    // Only the last item of each is read: there may be gigabytes of them, and the whole application waits meanwhile.
    listRecordings: () =>
      db
        .prepare(
          `SELECT thread_id, (
            SELECT created_at_ms FROM thread_items WHERE thread_id = threads.thread_id ORDER BY rollout_ordinal DESC LIMIT 1
          ) AS at
          FROM (SELECT DISTINCT thread_id FROM thread_items) AS threads ORDER BY at DESC`,
        )
        .all()
        .map((row) => ({ id: String(row.thread_id), updatedAt: Number(row.at) })),
    readItems: (part: ThreadPart) => selectItems(db, part),
    findTitle(parts: readonly ThreadPart[]): string | undefined {
      for (const part of parts) {
        const [first] = selectItems(db, part, "AND item_type = 'userMessage'", 5).flatMap(readItem)
        if (first) return titleFrom(first.content)
      }
      return undefined
    },
    [Symbol.dispose]: () => db.close(),
  }
}

function selectItems(db: SqliteDb, { recordingId, end }: ThreadPart, condition = '', limit = -1) {
  return db
    .prepare(
      `SELECT item_type, item_json, created_at_ms FROM thread_items
      WHERE thread_id = ? AND rollout_ordinal < ? ${condition} ORDER BY created_at_ms, rowid LIMIT ?`,
    )
    .all(recordingId, end, limit)
}

function readItem(row: Record<string, unknown>): ExternalMessage[] {
  const item = parseJson(String(row.item_json))
  const role = row.item_type === 'userMessage' ? 'user' : row.item_type === 'agentMessage' ? 'assistant' : undefined
  if (!isRecord(item) || !role) return []
  const content = readItemText(item).trim()
  return content === '' ? [] : [{ role, content, at: Number(row.created_at_ms) }]
}

/** What an item of a thread says, in the history as well as in what the program answers. */
export function readItemText({ text, content }: Readonly<Record<string, unknown>>): string {
  if (typeof text === 'string' && text !== '') return text
  if (!Array.isArray(content)) return ''
  return content
    .filter(isRecord)
    .flatMap((part) => {
      if (part.type === 'image' || part.type === 'localImage') return ['[a picture]']
      return part.type === 'text' && typeof part.text === 'string' && part.text !== '' ? [part.text] : []
    })
    .join('\n')
}

interface Recording {
  threadId: string
  path: string
}

const RECORDING = /^rollout-.{19}-([0-9a-f-]{36})(?:_([0-9a-f-]{36}))?\.jsonl$/

/**
 * The files of all threads by the ids under which the history knows them. A thread has several once a question was taken
 * back: the last one names another, and where in it the thread goes on from there.
 */
async function findRecordings(): Promise<Map<string, Recording>> {
  const folders = ['archived_sessions', 'sessions'].map((name) => join(codexHome(), name))
  const paths = (await Promise.all(folders.map(listFiles))).flat()
  const recordings = paths.flatMap((path): [string, Recording][] => {
    const [, threadId, recordingId = threadId] = RECORDING.exec(basename(path)) ?? []
    return threadId && recordingId ? [[recordingId, { threadId, path }]] : []
  })
  // Their names begin with the time.
  return new Map(recordings.toSorted(([, a], [, b]) => basename(a.path).localeCompare(basename(b.path))))
}

async function listFiles(folder: string): Promise<string[]> {
  try {
    return (await readdir(folder, { recursive: true })).map((name) => join(folder, name))
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
}

/** What belongs to a thread as it stands now, from its beginning on. */
async function findParts(threadId: string, recordings: ReadonlyMap<string, Recording>) {
  const last = [...recordings].findLast(([, recording]) => recording.threadId === threadId)
  const parts: ThreadPart[] = []
  let folder: string | undefined
  let next: ThreadPart | undefined = { recordingId: last?.[0] ?? threadId, end: Number.MAX_SAFE_INTEGER }
  while (next && !parts.some(({ recordingId }) => recordingId === next?.recordingId)) {
    parts.unshift(next)
    const path = recordings.get(next.recordingId)?.path
    const head: Record<string, unknown> = path === undefined ? {} : await readHead(path)
    if (typeof head.cwd === 'string') folder ??= head.cwd
    const { thread_id: recordingId, end_ordinal_exclusive: end } = isRecord(head.history_base) ? head.history_base : {}
    next = typeof recordingId === 'string' && typeof end === 'number' ? { recordingId, end } : undefined
  }
  return { folder, parts }
}

/** What the first line of a recording says of it. */
async function readHead(path: string): Promise<Record<string, unknown>> {
  for await (const line of readRecordLines(path)) {
    const entry = parseJson(line)
    return isRecord(entry) && isRecord(entry.payload) ? entry.payload : {}
  }
  return {}
}

/** The names that threads have now. Renaming one adds a line. */
async function readThreadNames(): Promise<Map<string, string>> {
  const index = await readFile(join(codexHome(), 'session_index.jsonl'), 'utf8').catch(() => '')
  const names = new Map<string, string>()
  for (const line of index.split('\n')) {
    const entry = parseJson(line)
    if (!isRecord(entry)) continue
    const { id, thread_name: name } = entry
    if (typeof id === 'string' && typeof name === 'string' && name !== '') names.set(id, name)
  }
  return names
}
