import { type Dirent, existsSync, lstatSync, readdirSync, rmSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { promisify } from 'node:util'
import { gunzip, gzip } from 'node:zlib'
import { writeFileAtomic } from '@loomdesk/engine-shared/storage'

export interface TranscriptChange {
  changed: boolean
  savedBytes: number
}

/** What the folder of a session takes, in bytes. */
export interface SessionFolderUsage {
  sessionId: string
  transcriptBytes: number
  artifactBytes: number
  totalBytes: number
  /** No known session has the folder. */
  orphan: boolean
}

const UNCHANGED: TranscriptChange = { changed: false, savedBytes: 0 }

/** Keeps the transcript of an archived session in less space. When that fails, it stays as it is. */
export async function compressTranscript(sessionsDir: string, sessionId: string): Promise<TranscriptChange> {
  const { plain, compressed } = transcriptPaths(sessionsDir, sessionId)
  try {
    const bytes = await readFile(plain)
    const packed = await promisify(gzip)(bytes)
    writeFileAtomic(compressed, packed)
    rmSync(plain)
    return { changed: true, savedBytes: bytes.length - packed.length }
  } catch {
    return UNCHANGED
  }
}

export function isCompressed(sessionsDir: string, sessionId: string): boolean {
  return existsSync(transcriptPaths(sessionsDir, sessionId).compressed)
}

/** Puts the transcript back for reading and writing. Fails when it is there but cannot be put back. */
export async function decompressTranscript(sessionsDir: string, sessionId: string): Promise<TranscriptChange> {
  const { plain, compressed } = transcriptPaths(sessionsDir, sessionId)
  if (!isCompressed(sessionsDir, sessionId)) return UNCHANGED
  if (existsSync(plain)) {
    // Left by a crash after one of the two was written. The engine may have written the plain one since.
    rmSync(compressed)
    return UNCHANGED
  }
  const packed = await readFile(compressed)
  const bytes = await promisify(gunzip)(packed)
  writeFileAtomic(plain, bytes)
  rmSync(compressed)
  return { changed: true, savedBytes: packed.length - bytes.length }
}

/** Removes the folders of sessions. What is no session's folder, or cannot be removed, is passed over. */
export async function deleteSessionsFromDisk(
  sessionsDir: string,
  sessionIds: readonly string[],
): Promise<{ deleted: string[]; freedBytes: number }> {
  const deleted: string[] = []
  let freedBytes = 0
  for (const sessionId of sessionIds) {
    const folder = join(sessionsDir, sessionId)
    if (!isSessionFolderName(sessionId) || !existsSync(folder)) continue
    const size = await dirSize(folder)
    try {
      await rm(folder, { recursive: true })
    } catch {
      continue
    }
    deleted.push(sessionId)
    freedBytes += size
  }
  return { deleted, freedBytes }
}

export function isSessionFolderName(name: string): boolean {
  return /^[A-Za-z0-9._-]+$/.test(name) && name !== '.' && name !== '..'
}

/** The folders of all sessions, the largest first. */
export async function measureSessionsUsage(
  sessionsDir: string,
  knownSessionIds: ReadonlySet<string>,
): Promise<SessionFolderUsage[]> {
  const usages: SessionFolderUsage[] = []
  for (const entry of listEntries(sessionsDir)) {
    if (!entry.isDirectory()) continue
    const sessionId = entry.name
    const totalBytes = await dirSize(join(sessionsDir, sessionId))
    const transcriptBytes = fileSize(transcriptPaths(sessionsDir, sessionId).plain)
    const artifactBytes = Math.max(0, totalBytes - transcriptBytes)
    const orphan = !knownSessionIds.has(sessionId)
    usages.push({ sessionId, transcriptBytes, artifactBytes, totalBytes, orphan })
  }
  return usages.toSorted((a, b) => b.totalBytes - a.totalBytes)
}

/** After so many files, others get their turn. */
const FILES_AT_ONCE = 500

/**
 * The size of all files below a folder. What is missing or cannot be read counts nothing: an agent may be removing it at the
 * same time.
 */
export async function dirSize(path: string): Promise<number> {
  // Asking for each file in the background takes ten times as long.
  await setImmediate()
  let bytes = 0
  let files = 0
  const folders = [path]
  for (const folder of folders) {
    for (const entry of listEntries(folder)) {
      // With ten thousands of them, `join` would take a fifth of the time.
      const inside = `${folder}${sep}${entry.name}`
      if (entry.isDirectory()) folders.push(inside)
      else if (entry.isFile()) bytes += fileSize(inside)
      if (++files % FILES_AT_ONCE === 0) await setImmediate()
    }
  }
  return bytes
}

function listEntries(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

function fileSize(path: string): number {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.size ?? 0
  } catch {
    return 0
  }
}

function transcriptPaths(sessionsDir: string, sessionId: string): { plain: string; compressed: string } {
  const plain = join(sessionsDir, sessionId, `${sessionId}.messages.json`)
  return { plain, compressed: `${plain}.gz` }
}
