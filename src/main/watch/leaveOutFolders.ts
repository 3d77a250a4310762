import { basename } from 'node:path'
import { INSTALLED_FOLDERS, runGit } from '@loomdesk/engine-core/git'
import { isPartOfRepository } from '@loomdesk/engine-core/ripgrep'

/** Installed packages and histories: large, and never the work of a person or an agent. */
const LEFT_OUT: ReadonlySet<string> = new Set(['.git', '.hg', '.svn', '__pycache__', ...INSTALLED_FOLDERS])

export function liesInLeftOutFolder(path: string): boolean {
  return path
    .split('/')
    .slice(0, -1)
    .some((name) => LEFT_OUT.has(name))
}

/** Answers those of the folders whose files matter. All paths are relative to the root. */
export async function leaveOutFolders(
  root: string,
  folders: readonly string[],
  withIgnored: boolean,
): Promise<string[]> {
  const rest = folders.filter((folder) => !LEFT_OUT.has(basename(folder)))
  if (withIgnored || rest.length === 0 || !(await isPartOfRepository(root))) return rest
  const input = rest.join('\0')
  // `git check-ignore` exits with 1 where nothing is ignored.
  const { stdout } = await runGit(root, ['check-ignore', '-z', '--stdin'], { input }).catch(() => ({ stdout: '' }))
  const ignored = new Set(stdout.split('\0'))
  return rest.filter((folder) => !ignored.has(folder))
}
