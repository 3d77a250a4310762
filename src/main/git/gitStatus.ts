import type { GitSetting } from '@loomdesk/engine-core/git'
import type { GitStatus } from '@loomdesk/ipc/areas/git'
import { git, splitList } from './git.ts'

/** The paths are relative to the folder. */
export interface DetailedStatus extends Pick<GitStatus, 'ahead' | 'behind' | 'branch' | 'changedFiles' | 'clean'> {
  /** The files that the next commit would take. */
  staged: string[]
  modified: string[]
  untracked: string[]
  added: string[]
  removed: string[]
  /** The files in which a merge has left both versions. */
  inConflict: string[]
  /** How the changed files were at the last commit, as git keeps them in an index. */
  committed: string[]
}

export async function statusDetailed(folder: string, filters?: readonly GitSetting[]): Promise<DetailedStatus> {
  const options = ['--branch', '-z', '--untracked-files=all', '--no-renames', '--ignore-submodules=dirty']
  const [prefix, text] = await Promise.all([
    git(folder, ['rev-parse', '--show-prefix']),
    git(folder, ['status', '--porcelain=v2', ...options, '--', '.'], { filters }),
  ])
  return parseStatus(text, prefix.trimEnd().length)
}

/** Whether nothing but ignored files differs from the last commit. */
export async function isClean(folder: string): Promise<boolean> {
  const options = ['--porcelain', '-z', '--untracked-files=all', '--no-renames', '--ignore-submodules=dirty']
  const changes = splitList(await git(folder, ['status', ...options, '--', '.']))
  return changes.every(isRepositoryInside)
}

/**
 * Whether an entry is a repository within the folder, which is a project of its own. All other folders are listed file
 * by file.
 */
const isRepositoryInside = (entry: string) => entry.startsWith('?') && entry.endsWith('/')

/** Lists the changed paths, each once. */
export function changedPaths({ staged, modified, untracked, added, removed }: DetailedStatus): string[] {
  return [...new Set([...staged, ...modified, ...untracked, ...added, ...removed])]
}

/** Reads what git prints. Its paths begin at the top of the repository, whichever folder it runs in. */
function parseStatus(text: string, prefixLength: number): DetailedStatus {
  const found: DetailedStatus = {
    branch: '',
    ahead: 0,
    behind: 0,
    staged: [],
    modified: [],
    untracked: [],
    added: [],
    removed: [],
    inConflict: [],
    committed: [],
    changedFiles: 0,
    clean: true,
  }
  for (const line of text.split('\0')) {
    const fields = line.split(' ')
    const [kind, states = ''] = fields
    if (kind === '#') {
      if (states === 'branch.head' && fields[2] !== '(detached)') found.branch = fields.slice(2).join(' ')
      if (states === 'branch.ab') [found.ahead, found.behind] = [Number(fields[2]), -Number(fields[3])]
      continue
    }
    const pathAt = fieldsBeforePath[kind ?? '']
    if (pathAt === undefined) continue
    const fullPath = fields.slice(pathAt).join(' ')
    const path = fullPath.slice(prefixLength)
    if (isRepositoryInside(line)) continue
    found.changedFiles++
    if (kind === '?') {
      found.untracked.push(path)
      continue
    }
    // Of a merge, this is the version of the branch itself.
    const [mode = '', hash = ''] = kind === 'u' ? [fields[4], fields[8]] : [fields[3], fields[6]]
    if (mode !== ABSENT) found.committed.push(`${mode} ${hash}\t${fullPath}`)
    if (kind === 'u') found.inConflict.push(path)
    else if (!states.startsWith('.')) found.staged.push(path)
    if (states.includes('D') && kind !== 'u') found.removed.push(path)
    else if (states.includes('A') && kind !== 'u') found.added.push(path)
    else found.modified.push(path)
  }
  return { ...found, clean: found.changedFiles === 0 }
}

/** The mode of a file that was not there. */
const ABSENT = '000000'

const fieldsBeforePath: Readonly<Record<string, number>> = { 1: 8, u: 10, '?': 1 }
