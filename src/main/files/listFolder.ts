import { readdir } from 'node:fs/promises'
import type { FolderEntry } from '@loomdesk/ipc/areas/fs'
import { refuseUnreadable } from './browseFolders.ts'
import { IGNORED_NAMES } from './ignoredNames.ts'
import { confinePhysical, followLink } from './workspacePath.ts'

// Nobody reads a longer list.
const MAX_ENTRIES = 20_000

/** Lists what lies in a folder of the workspace: folders first, each group by name. Links that lead outside are left out. */
export async function listFolder(root: string, path: string): Promise<FolderEntry[]> {
  const folder = confinePhysical(root, path)
  const entries = await readdir(folder, { withFileTypes: true }).catch((error) => refuseUnreadable(folder, error))
  const found = await Promise.all(
    entries
      .filter(({ name }) => !IGNORED_NAMES.has(name))
      .slice(0, MAX_ENTRIES)
      .map(async (entry) => {
        const entryPath = path ? `${path}/${entry.name}` : entry.name
        const kind = entry.isSymbolicLink() ? (await followLink(root, entryPath))?.stats : entry
        return kind ? { name: entry.name, path: entryPath, isFolder: kind.isDirectory() } : []
      }),
  )
  return found.flat().toSorted((a, b) => Number(b.isFolder) - Number(a.isFolder) || collator.compare(a.name, b.name))
}

const collator = new Intl.Collator(undefined, { numeric: true })
