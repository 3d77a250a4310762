import { existsSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { z } from 'zod'
import { listFolder } from './durableRecord.ts'
import type { SessionRecord } from './sessionRecord.ts'
import { isSessionFolderName } from './sessionFolders.ts'
import { type StoredSessions, storeSession } from './sessionsFile.ts'

/** What the engine keeps in the folder of a session, as far as it helps here. */
const manifestSchema = z.object({
  session_id: z.string(),
  interactive: z.literal(true),
  cwd: z.string(),
  workspace_root: z.string(),
  metadata: z.object({ title: z.string().optional() }).optional(),
})

/**
 * When the list of sessions is lost, their conversations are still there. Adds each of them to the sessions that are left
 * of the list. Its model is chosen with the next message.
 */
export function restoreSessions(dataDir: string, left: StoredSessions): StoredSessions {
  const sessionsDir = join(dataDir, 'sessions')
  const beingDeleted = new Set(listFolder(join(dataDir, 'session-deletions')))
  const lost = listFolder(sessionsDir)
    .filter((id) => isSessionFolderName(id) && !left.has(id) && !beingDeleted.has(`${id}.json`))
    .map((id) => restoreSession(sessionsDir, id))
    .filter((record) => record !== undefined)
  return new Map([...left, ...lost.map((record) => [record.id, storeSession(record)] as const)])
}

/** Makes a session of what the engine keeps of it. Nothing for a folder without any, and for the engine's own agents. */
export function restoreSession(sessionsDir: string, id: string): SessionRecord | undefined {
  const file = join(sessionsDir, id, `${id}.json`)
  const manifest = readManifest(file)
  if (manifest?.session_id !== id) return undefined
  const { cwd, workspace_root: workspaceRoot, metadata } = manifest
  return {
    id,
    kind: 'session',
    role: 'chat',
    title: metadata?.title ?? (basename(cwd) || cwd),
    titleIsDefault: metadata?.title === undefined,
    projectPath: cwd,
    environmentId: 'local',
    workspaceRoot,
    workspaceRoots: [{ rootId: 'root', path: workspaceRoot, owner: id }],
    workspaceIsolation: 'shared',
    mode: 'ask',
    spentUsd: 0,
    state: 'idle',
    pendingApproval: false,
    archived: existsSync(join(sessionsDir, id, `${id}.messages.json.gz`)),
    updatedAt: Math.round(statSync(file).mtimeMs),
  }
}

function readManifest(path: string): z.infer<typeof manifestSchema> | undefined {
  try {
    return manifestSchema.safeParse(JSON.parse(readFileSync(path, 'utf8'))).data
  } catch {
    // One folder that cannot be read must not keep the others from being found.
    return undefined
  }
}
