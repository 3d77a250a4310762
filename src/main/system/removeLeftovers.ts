import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { removeHalfWrittenFiles } from '@loomdesk/engine-shared/storage'

/** Removes half-written copies of the application's own files, which may be long conversations. */
export async function removeLeftovers(dataDir: string): Promise<void> {
  const areas = await listFolders(dataDir)
  // Deeper down lie things of the person's and of agents.
  const sessions = areas.includes(join(dataDir, 'sessions')) ? await listFolders(join(dataDir, 'sessions')) : []
  for (const folder of [dataDir, ...areas, ...sessions]) {
    removeHalfWrittenFiles(folder)
    await new Promise(setImmediate)
  }
}

async function listFolders(path: string): Promise<string[]> {
  const entries: Dirent[] = await readdir(path, { withFileTypes: true })
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(path, name))
}
