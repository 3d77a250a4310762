import { cp, lstat, readdir, readFile, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { runGit } from '@loomdesk/engine-core/git'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { splitList } from '../git/index.ts'
import { unlessRefused } from './findPlace.ts'

/** What people keep in a project for its agents: rules, skills, commands, hooks and what they may touch. */
const AGENT_FILES = ['AGENTS.md', 'CLAUDE.md', '.tarvo', '.tarvorules', '.agents/skills', '.claude/skills']

/**
 * Brings along what people keep for agents without committing it: it holds in a copy as well. What the copy would not ignore
 * stays away, because it would be committed there.
 */
export async function carryOver(folder: string, copy: string): Promise<void> {
  const list = ['ls-files', '--others', '--ignored', '--exclude-standard', '-z', '--', ...AGENT_FILES]
  const { stdout: files } = await runGit(folder, list)
  if (files === '') return
  const ignored = await unlessRefused(runGit(copy, ['check-ignore', '-z', '--stdin'], { input: files }))
  const carried: string[] = []
  for (const path of splitList(ignored?.stdout ?? '')) {
    // A repository of its own has a slash behind its name.
    if (path.endsWith('/')) continue
    await cp(join(folder, path), join(copy, path), { verbatimSymlinks: true, force: false })
    carried.push(await describeState(join(copy, path)))
  }
  await writeFile(await findNote(copy), carried.join('\0'))
}

/** Answers those of the paths in a copy that hold more than `carryOver` has brought along, or have changed since. */
export async function leaveOutCarried(copy: string, paths: readonly string[]): Promise<string[]> {
  const carried = await readFile(await findNote(copy), 'utf8').then(splitList, (error: unknown): string[] => {
    if (hasErrorCode(error, 'ENOENT')) return []
    throw error
  })
  const isChanged = await Promise.all(
    paths.map(async (name) => {
      const path = join(copy, name)
      if (!carried.some((state) => state.includes(` ${path}`))) return true
      const states = await Promise.all((await listFiles(path)).map(describeState))
      return !states.every((state) => carried.includes(state))
    }),
  )
  return paths.filter((_, index) => isChanged[index])
}

/** The path of the note that lists what was brought along. Git removes it with the worktree. */
async function findNote(copy: string): Promise<string> {
  const { stdout } = await runGit(copy, ['rev-parse', '--git-path', 'loomdesk-carried'])
  return resolve(copy, stdout.trim())
}

async function describeState(path: string): Promise<string> {
  return `${(await lstat(path)).mtimeMs} ${path}`
}

async function listFiles(path: string): Promise<string[]> {
  if (!(await lstat(path)).isDirectory()) return [path]
  const entries = await readdir(path, { recursive: true, withFileTypes: true })
  return entries.flatMap((entry) => (entry.isDirectory() ? [] : [join(entry.parentPath, entry.name)]))
}
