import { realpathSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isPathInside } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { ARTIFACTS_DIRECTORY } from '../../shared/documents/innerLibraries.ts'
import type { FolderStore } from '../folders/index.ts'

/** A folder whose files change only through their library. Its path has no links. */
export type ProtectedStore =
  | { kind: 'designs'; directory: string }
  /** With the working folder to which the artifacts belong. */
  | { kind: 'artifacts'; projectPath: string; directory: string }

interface Places {
  designsDirectory: string
  folders: Pick<FolderStore, 'docsDirectory' | 'list'>
}

/** Answers the protected folder in which a file lies, if there is one. */
export function findProtectedStore(
  realPath: string,
  { designsDirectory, folders }: Places,
): ProtectedStore | undefined {
  const designs = findRealFolder(designsDirectory)
  if (designs !== undefined && isPathInside(designs, realPath)) return { kind: 'designs', directory: designs }
  // People may keep the documents of a folder elsewhere.
  const candidates = [...listAncestors(realPath), ...folders.list().map(({ path }) => path)]
  for (const projectPath of candidates) {
    const directory = findRealFolder(join(folders.docsDirectory(projectPath), ARTIFACTS_DIRECTORY))
    if (directory !== undefined && isPathInside(directory, realPath))
      return { kind: 'artifacts', projectPath, directory }
  }
  return undefined
}

function listAncestors(path: string): string[] {
  const parent = dirname(path)
  return parent === path ? [] : [parent, ...listAncestors(parent)]
}

function findRealFolder(path: string): string | undefined {
  try {
    const realPath = realpathSync.native(path)
    return statSync(realPath).isDirectory() ? realPath : undefined
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return undefined
    throw error
  }
}
