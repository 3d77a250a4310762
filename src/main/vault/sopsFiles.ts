import { constants } from 'node:fs'
import { open, readdir, realpath } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import { decryptSops, MOST_SOPS_BYTES, type SopsType } from './decryptSops.ts'

const MOST_FOLDER_ENTRIES = 10_000
const MOST_NOTES = 100

export interface SopsFile {
  path: string
  /** The path from the folder that was searched. */
  name: string
}

/** Finds encrypted notes, or other such files, in a folder whose path has no links in it. It follows none. */
export async function findSopsFiles(
  root: string,
  { ending = '.enc.md', most = MOST_NOTES }: { ending?: string; most?: number } = {},
): Promise<SopsFile[]> {
  const found: SopsFile[] = []
  let seen = 0
  const walk = async (folder: string): Promise<void> => {
    const real = await realpath(folder)
    if (real !== root && !real.startsWith(root.endsWith(sep) ? root : root + sep)) {
      throw localizedError('Import path left the selected directory.', 'vault.errors.sopsFolder')
    }
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (++seen > MOST_FOLDER_ENTRIES) {
        throw localizedError('Selected directory is too large.', 'vault.errors.sopsTooMany')
      }
      if (entry.name === '.git' || entry.isSymbolicLink()) continue
      const path = join(folder, entry.name)
      if (entry.isDirectory()) await walk(path)
      else if (entry.isFile() && entry.name.endsWith(ending)) found.push({ path, name: relative(root, path) })
      if (found.length > most) {
        throw localizedError('Import supports at most 100 encrypted files.', 'vault.errors.sopsTooMany')
      }
    }
  }
  await walk(root)
  return found.toSorted((a, b) => a.name.localeCompare(b.name))
}

/** Decrypts a file for as long as something is taken out of it. */
export async function extractFromSops<T>(
  file: SopsFile,
  extract: (text: string, file: string) => T,
  type?: SopsType,
): Promise<T> {
  const decrypted = await decryptSops(await readSopsFile(file), type)
  try {
    return extract(decrypted.toString(), file.name)
  } finally {
    decrypted.fill(0)
  }
}

/** Fails for a link that has taken the file's place. */
async function readSopsFile({ path }: SopsFile): Promise<Buffer> {
  // Windows has no such flag, and links there need an administrator.
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    if ((await file.stat()).size > MOST_SOPS_BYTES) {
      throw localizedError('The selected encrypted file is too large.', 'vault.errors.sopsSize')
    }
    return await file.readFile()
  } finally {
    await file.close()
  }
}
