import { cp } from 'node:fs/promises'
import { join } from 'node:path'
import { runGit } from '@loomdesk/engine-core'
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
  for (const path of ignored?.stdout.split('\0') ?? []) {
    // A repository of its own has a slash behind its name.
    if (path === '' || path.endsWith('/')) continue
    await cp(join(folder, path), join(copy, path), { verbatimSymlinks: true, force: false })
  }
}
