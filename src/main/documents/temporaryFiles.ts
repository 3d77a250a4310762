import { randomUUID } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { resolveRealPath } from '@loomdesk/engine-core/access'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { batchExpiry, TEMPORARY_DIRECTORY } from '../../shared/documents/temporaryFile.ts'
import type { ServiceBase } from '../service/index.ts'

const PASS_MS = 30_000

const isPlainName = (name: string) => name !== '' && name !== '.' && name !== '..' && basename(name) === name

/** Says where a batch was made, for its removal. It is kept outside of the person's folders. */
const Marker = z.object({ root: z.string(), nombre: z.string().refine(isPlainName) })

const markerFolder = (dataDir: string) => join(dataDir, 'temporary-documents')

/** Answers the path, in a library, of a new file that goes after a day. */
export function newTemporaryFile(
  root: string,
  wantedName: string,
  { dataDir, now }: Pick<ServiceBase, 'dataDir' | 'now'>,
): string {
  const name = basename(wantedName)
  if (!isPlainName(name)) throw new Error('Invalid temporary filename')
  const batch = `${now()}-${randomUUID()}`
  mkdirSync(markerFolder(dataDir), { recursive: true, mode: 0o700 })
  const marker = JSON.stringify({ root: resolveRealPath(root), nombre: name })
  writeFileSync(join(markerFolder(dataDir), batch), marker, { flag: 'wx', mode: 0o600 })
  return `${TEMPORARY_DIRECTORY}/${batch}/${name}`
}

/** Removes what has expired, now and from time to time, until the answer is called. */
export function startTemporaryCleanup(needs: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>): () => void {
  removeExpiredFiles(needs)
  const timer = setInterval(() => removeExpiredFiles(needs), PASS_MS).unref()
  return () => clearInterval(timer)
}

export function removeExpiredFiles({ dataDir, log, now }: Pick<ServiceBase, 'dataDir' | 'log' | 'now'>): void {
  const folder = markerFolder(dataDir)
  if (!existsSync(folder)) return
  for (const batch of readdirSync(folder)) {
    const expiry = batchExpiry(batch)
    if (expiry === undefined || expiry > now()) continue
    try {
      const path = join(folder, batch)
      const { success, data } = Marker.safeParse(JSON.parse(readFileSync(path, 'utf8')))
      // The disk with the documents may come back.
      if (success && removeBatch(data.root, batch, data.nombre)) rmSync(path, { force: true })
    } catch (error) {
      log.warn({ err: error, batch }, 'No se pudo limpiar un entregable temporal')
    }
  }
}

/**
 * Answers whether nothing is left to do. What a person has moved elsewhere stays, and so does a folder into which they have put
 * other files.
 */
function removeBatch(root: string, batch: string, name: string): boolean {
  const folder = join(root, TEMPORARY_DIRECTORY, batch)
  if (!existsSync(folder)) return existsSync(root)
  // A link on the way leads to files that were never made here.
  if (resolveRealPath(folder) !== folder) return existsSync(root)
  const file = join(folder, name)
  if (lstatSync(file, { throwIfNoEntry: false })?.isFile()) rmSync(file)
  try {
    rmdirSync(folder)
  } catch (error) {
    if (!hasErrorCode(error, 'ENOTEMPTY', 'EEXIST', 'ENOENT')) throw error
  }
  return true
}
