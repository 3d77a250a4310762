import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const SETTINGS = `[core]
	repositoryformatversion = 0
	bare = false
	logallrefupdates = true
[user]
	name = Ana
	email = ana@example.com
[maintenance]
	auto = false
`

/** A repository with one commit on "main", and a git that knows nothing of the person at this machine. */
export function createRepository(folder: string, files: Readonly<Record<string, string>> = { 'a.txt': 'one\n' }) {
  mkdirSync(folder, { recursive: true })
  const git = (...args: string[]) => gitIn(folder, ...args)
  initialize(join(folder, '.git'))
  const write = (changed: Readonly<Record<string, string>>, below = folder) => {
    for (const [name, text] of Object.entries(changed)) {
      mkdirSync(dirname(join(below, name)), { recursive: true })
      writeFileSync(join(below, name), text)
    }
  }
  /** Commits changed files in the repository, or in one of its worktrees. */
  const commit = (changed: Readonly<Record<string, string>>, below = folder) => {
    write(changed, below)
    gitIn(below, 'add', '--all')
    gitIn(below, 'commit', '--quiet', '--message', 'Change')
  }
  if (Object.keys(files).length > 0) commit(files)
  return { folder, git, write, commit }
}

/** Does what `git init` does. Starting git for this and for each setting takes longer than many a test. */
function initialize(repository: string): void {
  for (const name of ['hooks', 'info', 'objects', 'refs']) mkdirSync(join(repository, name), { recursive: true })
  writeFileSync(join(repository, 'HEAD'), 'ref: refs/heads/main\n')
  writeFileSync(join(repository, 'config'), SETTINGS)
}

export function gitIn(folder: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8' }).trim()
}
