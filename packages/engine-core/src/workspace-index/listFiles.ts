import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { runRipgrep } from '../ripgrep/index.ts'

/** What a walk leaves out, since it does not know the ignore files: history, installed packages and build results. */
export const DEFAULT_EXCLUDE_DIRS: ReadonlySet<string> = new Set([
  '.git',
  '.hg',
  '.svn',
  'node_modules',
  'bower_components',
  '__pycache__',
  '.venv',
  'venv',
  '.gradle',
  '.next',
  '.cache',
  'coverage',
  'dist',
  'target',
])

/** All files below a folder that its ignore files let through, as relative paths with "/". */
export async function listFilesWithRg(executable: string, cwd: string): Promise<string[]> {
  const files: string[] = []
  for await (const paths of runRipgrep(executable, ['--files'], { cwd, separator: '\0' })) {
    for (const path of paths) files.push(path)
  }
  return files
}

/**
 * Lists the regular files below a folder without ripgrep, except those in `DEFAULT_EXCLUDE_DIRS`. Links are not followed.
 */
export async function walkFolder(cwd: string): Promise<string[]> {
  const files: string[] = []
  await walkDir(cwd, '', files)
  return files
}

async function walkDir(cwd: string, dir: string, files: string[]): Promise<void> {
  const entries = await readdir(join(cwd, dir), { withFileTypes: true }).catch((error: unknown) => {
    if (shouldSkipWalkError(error)) return []
    throw error
  })
  for (const entry of entries) {
    const path = dir === '' ? entry.name : `${dir}/${entry.name}`
    if (entry.isFile()) files.push(path)
    else if (entry.isDirectory() && !DEFAULT_EXCLUDE_DIRS.has(entry.name)) await walkDir(cwd, path, files)
  }
}

function shouldSkipWalkError(error: unknown): boolean {
  return hasErrorCode(error, 'ENOENT', 'ENOTDIR', 'EACCES', 'EPERM')
}
