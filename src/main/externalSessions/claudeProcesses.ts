import { execFile } from 'node:child_process'
import { constants, type Stats } from 'node:fs'
import { lstat, open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { formatError, parseJson } from '@loomdesk/engine-shared'
import { getProcessStartIdentity, hasErrorCode } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { getCliEnvironment, resolveCliPath } from '../platform/index.ts'
import { claudeHome, isClaudeSessionId } from './claudeTranscripts.ts'

const MAX_METADATA_BYTES = 65_536
const MAX_SESSION_RECORDS = 1_000
const AGENT_LIST_MS = 5_000
const AGENT_LIST_BYTES = 1_048_576

/** What a running Claude Code says of itself. */
const SessionRecord = z.object({
  pid: z.int(),
  sessionId: z.string().refine(isClaudeSessionId),
  cwd: z.string(),
  version: z.string(),
  kind: z.enum(['interactive', 'background']),
  status: z.string(),
  /** The start time in the form of the platform. Without it, another process may have taken over the id. */
  procStart: z.string(),
  updatedAt: z.number().optional().catch(undefined),
})

export type ClaudeLiveSession = Omit<z.output<typeof SessionRecord>, 'procStart'>

/** The Claude Code sessions that run at this moment, newest first. */
export async function listClaudeLiveSessions(limit = 50): Promise<ClaudeLiveSession[]> {
  if (!Number.isInteger(limit) || limit < 1 || limit > 200) throw new Error('the live session list limit is invalid.')
  const live = await readLiveRecords()
  return live.toSorted((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0)).slice(0, limit)
}

/** Finds the process that works with a session. Nothing when there is none. */
export async function discoverClaudeLiveSession(sessionId: string): Promise<ClaudeLiveSession | undefined> {
  if (!isClaudeSessionId(sessionId)) throw new Error('the session ID is invalid.')
  const [live, another] = (await readLiveRecords()).filter((record) => record.sessionId === sessionId)
  if (another) throw new Error('more than one Claude process advertises this session ID.')
  return live
}

async function readLiveRecords(): Promise<ClaudeLiveSession[]> {
  // The form in which start times are written there is not known, so that none could be believed.
  if (process.platform === 'win32') return []
  const folder = join(claudeHome(), 'sessions')
  const entries = await readRegistry(folder)
  const names = entries.filter((entry) => entry.isFile() && /^\d+\.json$/.test(entry.name)).map(({ name }) => name)
  if (names.length > MAX_SESSION_RECORDS) throw new Error('the Claude session registry exceeded its scan limit.')
  const records = await Promise.all(names.map((name) => readRecord(join(folder, name), Number.parseInt(name, 10))))
  return records.flat()
}

async function readRegistry(folder: string) {
  try {
    const stats = await lstat(folder)
    if (!stats.isDirectory() || !isOwn(stats, 0o077)) {
      throw new Error('the Claude runtime directory is not private and owned by this user.')
    }
    return await readdir(folder, { withFileTypes: true })
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  }
}

async function readRecord(path: string, pid: number): Promise<ClaudeLiveSession[]> {
  const text = await readOwnFile(path)
  const { data } = SessionRecord.safeParse(text === undefined ? undefined : parseJson(text))
  if (data?.pid !== pid) return []
  const { procStart, ...session } = data
  return getProcessStartIdentity(pid) === `${process.platform}:${procStart}` ? [session] : []
}

/** Reads a file that only the person can have written. Nothing for one that has just gone. */
async function readOwnFile(path: string): Promise<string | undefined> {
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW).catch((error: unknown) => {
    if (hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  })
  if (!file) return undefined
  await using _ = file
  const stats = await file.stat()
  // Claude Code lets everybody read it, but the folder does not.
  if (!stats.isFile() || !isOwn(stats, 0o022)) {
    throw new Error('the Claude session metadata is not a private regular file owned by this user.')
  }
  if (stats.size > MAX_METADATA_BYTES) throw new Error('the Claude session metadata exceeds the supported size limit.')
  return file.readFile('utf8')
}

/** Whether it is the person's, and nobody else has one of the given rights. Windows knows neither. */
function isOwn({ uid, mode }: Stats, rightsOfOthers: number): boolean {
  return !process.getuid || (uid === process.getuid() && (mode & rightsOfOthers) === 0)
}

const AgentList = z.array(
  z.object({
    cwd: z.string(),
    startedAt: z.number(),
    kind: z.enum(['interactive', 'background']),
    sessionId: z.string().optional(),
    pid: z.number().optional(),
  }),
)

/** Fails when a process works with the session: of two turns at once, one would be lost. */
export async function requireIdleClaudeSession(sessionId: string, signal?: AbortSignal): Promise<void> {
  const agents = await listClaudeAgents(signal).catch((error: unknown) => {
    throw new Error(`Could not verify Claude session status: ${formatError(error)}`, { cause: error })
  })
  if (!agents.some((agent) => agent.sessionId === sessionId && agent.pid !== undefined)) return
  throw new Error(
    'This Claude Code session is open in another program, which cannot be written to from here. Ask the user to write there, or to close it first.',
  )
}

async function listClaudeAgents(signal: AbortSignal | undefined) {
  const program = resolveCliPath('claude')
  if (program === undefined) {
    throw new Error('Claude Code CLI is not installed; cannot verify whether its session is active.')
  }
  const { stdout } = await promisify(execFile)(program, ['agents', '--json'], {
    env: getCliEnvironment(),
    timeout: AGENT_LIST_MS,
    maxBuffer: AGENT_LIST_BYTES,
    windowsHide: true,
    signal,
  })
  const { data } = AgentList.safeParse(parseJson(stdout))
  if (!data) throw new Error('Claude agent list returned an unsupported response.')
  return data
}
