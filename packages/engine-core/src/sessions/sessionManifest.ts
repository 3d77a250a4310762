/*
 * Turns the JSON manifest in a session's folder into session records and rows, and rows back into
 * manifests. One schema guards both directions: what does not fit it is treated as absent on
 * reading and throws before writing. The manifest of session "x" is looked up as "x/x.json" below
 * the sessions folder, so the folder name doubles as the id, and rows are given only where the id
 * inside agrees. The list of titles and the list of rows both start from the same folder listing.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { assertSafeSessionId } from '@loomdesk/engine-shared'
import { hasErrorCode, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import type { SessionRow } from './sessionRow.ts'
import { normalizeTitle } from './sessionTitle.ts'
import type { SessionManifest, EngineSessionRecord } from './types.ts'

/**
 * Keys that are not named here are stripped by zod, so reading a manifest and writing it again
 * drops them. `exit_code` may be null, but `ended_at` may only be a string or absent.
 */
const SessionManifestSchema: z.ZodType<SessionManifest> = z.object({
  version: z.literal(1),
  session_id: z.string(),
  source: z.string(),
  pid: z.int(),
  started_at: z.string(),
  ended_at: z.string().optional(),
  exit_code: z.int().nullish(),
  status: z.enum(['pending', 'running', 'idle', 'completed', 'failed', 'cancelled']),
  interactive: z.boolean(),
  provider: z.string(),
  model: z.string(),
  cwd: z.string(),
  workspace_root: z.string(),
  squad_name: z.string().optional(),
  enable_tools: z.boolean(),
  enable_spawn: z.boolean(),
  enable_squads: z.boolean(),
  prompt: z.string().optional(),
  metadata: z.record(z.string(), z.unknown()).optional(),
  messages_path: z.string().optional(),
})

/** Undefined when there is none that can be used: the database knows the same and more. */
export function readManifest(path: string): SessionManifest | undefined {
  try {
    // `safeParse` does not throw: `data` is undefined where the JSON is well-formed but, say, its
    // version is 2.
    return SessionManifestSchema.safeParse(JSON.parse(readFileSync(path, 'utf8'))).data
  } catch (error) {
    // Broken JSON and a missing file count as no manifest. Other failures, such as a denied
    // permission, reach the caller.
    if (error instanceof SyntaxError || hasErrorCode(error, 'ENOENT')) return undefined
    throw error
  }
}

export function writeManifest(path: string, manifest: SessionManifest): void {
  writeJsonAtomic(path, SessionManifestSchema.parse(manifest), 2)
}

/** Finds the titles in the manifests, for a list of many sessions. One that cannot be read must not hide the others. */
export function createTitleReader(sessionsDir: string): (sessionId: string) => string | undefined {
  // Listed once, so a folder made after this call yields no title until a new reader is created.
  // Ids without a folder cost no attempt to read a file.
  const folders = new Set(listFolders(sessionsDir))
  return (sessionId) => {
    if (!folders.has(sessionId)) return undefined
    try {
      return normalizeTitle(readManifest(join(sessionsDir, sessionId, `${sessionId}.json`))?.metadata?.title)
    } catch {
      return undefined
    }
  }
}

/** What the manifests in a folder of sessions tell. Folders without a usable one are left out. */
export function readRowsFromManifests(sessionsDir: string): SessionRow[] {
  return listFolders(sessionsDir).flatMap((sessionId) => readRowFromManifest(sessionsDir, sessionId) ?? [])
}

export function readRowFromManifest(sessionsDir: string, sessionId: string): SessionRow | undefined {
  const path = join(sessionsDir, assertSafeSessionId(sessionId), `${sessionId}.json`)
  const manifest = readManifest(path)
  // Covers a missing manifest and one whose id differs from its folder, as after copying a folder
  // under another name.
  if (manifest?.session_id !== sessionId) return undefined
  // The last write is the last sign of life of the session's process.
  const updatedAt = statSync(path).mtime.toISOString()
  // The order matters: the file's time replaces the `updatedAt` that the conversion derives from
  // the start or end.
  return { ...manifestToSessionRecord(manifest), updatedAt, statusLock: 0 }
}

export function buildManifestFromRow(row: SessionRow): SessionManifest {
  // The row's null `endedAt` must become undefined, because the schema refuses null there. The
  // lock, process identity and links to parent agents have no field in the manifest and are lost
  // on a round trip.
  return {
    version: 1,
    session_id: row.sessionId,
    source: row.source,
    pid: row.pid,
    started_at: row.startedAt,
    ended_at: row.endedAt ?? undefined,
    exit_code: row.exitCode,
    status: row.status,
    interactive: row.interactive,
    provider: row.provider,
    model: row.model,
    cwd: row.cwd,
    workspace_root: row.workspaceRoot,
    squad_name: row.squadName,
    enable_tools: row.enableTools,
    enable_spawn: row.enableSpawn,
    enable_squads: row.enableSquads,
    prompt: row.prompt,
    metadata: row.metadata,
    messages_path: row.messagesPath,
  }
}

export function manifestToSessionRecord(manifest: SessionManifest): EngineSessionRecord {
  return {
    sessionId: manifest.session_id,
    source: manifest.source,
    pid: manifest.pid,
    startedAt: manifest.started_at,
    endedAt: manifest.ended_at ?? null,
    exitCode: manifest.exit_code ?? null,
    status: manifest.status,
    interactive: manifest.interactive,
    provider: manifest.provider,
    model: manifest.model,
    cwd: manifest.cwd,
    workspaceRoot: manifest.workspace_root,
    squadName: manifest.squad_name,
    enableTools: manifest.enable_tools,
    enableSpawn: manifest.enable_spawn,
    enableSquads: manifest.enable_squads,
    isSubagent: false,
    prompt: manifest.prompt,
    metadata: manifest.metadata,
    messagesPath: manifest.messages_path,
    updatedAt: manifest.ended_at ?? manifest.started_at,
  }
}

function listFolders(path: string): string[] {
  try {
    // A symbolic link to a folder is not a directory entry here and is left out.
    return readdirSync(path, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []))
  } catch (error) {
    // Before the first session the folder may not exist, which means an empty list.
    if (!hasErrorCode(error, 'ENOENT')) throw error
    return []
  }
}
