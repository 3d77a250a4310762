import { existsSync, rmSync, statSync } from 'node:fs'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { gunzip, gzip } from 'node:zlib'
import { writeFileAtomic } from '@loomdesk/engine-shared/storage'

export interface TranscriptChange {
  changed: boolean
  savedBytes: number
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
    const size = await sizeOf(folder)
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

async function sizeOf(folder: string): Promise<number> {
  let size = 0
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    // An agent may be removing files at the same time.
    if (entry.isFile()) size += statSync(join(entry.parentPath, entry.name), { throwIfNoEntry: false })?.size ?? 0
  }
  return size
}

function transcriptPaths(sessionsDir: string, sessionId: string): { plain: string; compressed: string } {
  const plain = join(sessionsDir, sessionId, `${sessionId}.messages.json`)
  return { plain, compressed: `${plain}.gz` }
}
