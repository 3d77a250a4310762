import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { GitError, type GitSetting } from '@loomdesk/engine-core/git'
import { localizedError } from '@loomdesk/ipc'
import {
  coAuthor,
  commitAuthorEmail,
  commitAuthorName,
  commitTemplate,
  isCoAuthored,
  type GitCommit,
} from '@loomdesk/ipc/areas/git'
import type { ConfigStore } from '../platform/index.ts'
import { findHead, git, splitList } from './git.ts'
import { statusDetailed } from './gitStatus.ts'

export interface CommitOptions {
  message: string
  author?: { name: string; email: string }
  coAuthoredBy?: string
}

/** Commits everything that has changed in the folder, and nothing beside it. */
export async function commit(folder: string, options: CommitOptions, config: ConfigStore): Promise<{ hash: string }> {
  await refuseConflicts(folder)
  const isPart = (await git(folder, ['rev-parse', '--show-prefix'])).trim() !== ''
  await git(folder, ['add', '--all', '--', '.', ...(await leaveOutRepositories(folder))], { asPerson: true })
  const settings = readAuthor(config, options.author)
  return run(folder, isPart ? ['--only', '--', '.'] : [], composeMessage(options, config), settings)
}

/** Who makes commits, for git to know. Without both name and e-mail, its own settings hold. */
export function readAuthor(config: ConfigStore, author?: CommitOptions['author']): GitSetting[] {
  const name = author?.name ?? config.get(commitAuthorName)
  const email = author?.email ?? config.get(commitAuthorEmail)
  if (name === '' || email === '') return []
  // Without a committer, git refuses a commit whose author is known.
  return ['author', 'committer'].flatMap((role): GitSetting[] => [
    [`${role}.name`, name],
    [`${role}.email`, email],
  ])
}

/** Commits these files as they are, and nothing else. */
export async function commitPaths(
  folder: string,
  paths: readonly string[],
  message: string,
): Promise<{ hash: string }> {
  if (paths.length === 0) throw new Error('At least one approved commit path is required')
  await git(folder, ['--literal-pathspecs', 'add', '--', ...paths], { asPerson: true })
  return run(folder, ['--only', '--', ...paths], message)
}

/** The newest commits come first. With `since`, those are left out that this branch or commit has as well. */
export async function log(folder: string, limit: number, since?: string): Promise<GitCommit[]> {
  if (!(await findHead(folder))) return []
  const format = '--format=%H%x00%s%x00%an%x00%ct'
  const text = await git(folder, [
    'log',
    '--no-show-signature',
    `--max-count=${limit}`,
    format,
    ...(since === undefined ? [] : ['HEAD', '--not', since]),
  ])
  return text.split('\n').flatMap((line) => {
    const [hash = '', message = '', author = '', seconds] = line.split('\0')
    return hash === '' ? [] : [{ hash, message, author, committedAt: Number(seconds) * 1000 }]
  })
}

async function run(folder: string, args: readonly string[], message: string, settings?: readonly GitSetting[]) {
  const commit = ['--literal-pathspecs', 'commit', '--quiet', '--file=-', ...args]
  try {
    await git(folder, commit, { input: message, settings, asPerson: true })
  } catch (error) {
    if (!(error instanceof GitError)) throw error
    if (error.message.includes('Please tell me who you are')) {
      throw localizedError('Git does not know who you are. Say it in the settings.', 'git.noAuthor', undefined, error)
    }
    if (/^(?:nothing (?:added )?|no changes added )to commit/m.test(error.message)) {
      throw localizedError('There is nothing to commit.', 'git.nothingToCommit', undefined, error)
    }
    throw error
  }
  return { hash: (await git(folder, ['rev-parse', 'HEAD'])).trim() }
}

function composeMessage({ message, coAuthoredBy }: CommitOptions, config: ConfigStore): string {
  const template = config.get(commitTemplate)
  const text = template.includes('{{message}}')
    ? template.replaceAll('{{message}}', () => message)
    : [template, message].filter((part) => part !== '').join('\n\n')
  const second = coAuthoredBy ?? (config.get(isCoAuthored) ? config.get(coAuthor) : '')
  return second === '' ? text : `${text}\n\nCo-Authored-By: ${second}`
}

/** Fails while a file still holds both versions of a merge. To take it in would say that its conflict is solved. */
async function refuseConflicts(folder: string): Promise<void> {
  for (const path of (await statusDetailed(folder)).inConflict) {
    const text = await readFile(join(folder, path), 'utf8').catch(() => '')
    if (!/^<{7} .*^>{7} /ms.test(text)) continue
    const message = `"${path}" still holds both versions of a merge. Choose what is to stay, then commit.`
    throw localizedError(message, 'git.inConflict', { path })
  }
}

/**
 * Leaves out the repositories within the folder. Git would keep only the number of their last commit, and refuses those
 * that have none.
 */
async function leaveOutRepositories(folder: string): Promise<string[]> {
  const others = splitList(await git(folder, ['ls-files', '--others', '--exclude-standard', '-z', '--', '.']))
  return others.flatMap((path) => (path.endsWith('/') ? [`:(exclude,literal)${path}`] : []))
}
