import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** A repository with one commit on "main", and a git that knows nothing of the person at this machine. */
export function createRepository(folder: string, files: Readonly<Record<string, string>> = { 'a.txt': 'one\n' }) {
  mkdirSync(folder, { recursive: true })
  const git = (...args: string[]) => gitIn(folder, ...args)
  git('init', '--quiet', '--initial-branch=main')
  git('config', 'user.name', 'Ana')
  git('config', 'user.email', 'ana@example.com')
  const write = (changed: Readonly<Record<string, string>>, below = folder) => {
    for (const [name, text] of Object.entries(changed)) {
      mkdirSync(dirname(join(below, name)), { recursive: true })
      writeFileSync(join(below, name), text)
    }
  }
  /** In the repository, or in one of its worktrees. */
  const commit = (changed: Readonly<Record<string, string>>, below = folder) => {
    write(changed, below)
    gitIn(below, 'add', '--all')
    gitIn(below, 'commit', '--quiet', '--message', 'Change')
  }
  if (Object.keys(files).length > 0) commit(files)
  return { folder, git, write, commit }
}

export function gitIn(folder: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8' }).trim()
}
