import type { GitStatus } from '@loomdesk/ipc/areas/git'
import { diffStat } from './gitDiff.ts'
import { git } from './git.ts'

/** The paths are relative to the folder. */
export interface DetailedStatus extends Pick<GitStatus, 'ahead' | 'behind' | 'branch' | 'changedFiles' | 'clean'> {
  /** Those that the next commit would take. */
  staged: string[]
  modified: string[]
  untracked: string[]
  added: string[]
  removed: string[]
  /** A merge has left both versions in them. */
  inConflict: string[]
}

export async function status(folder: string): Promise<GitStatus> {
  const [listed, totals] = await Promise.all([statusDetailed(folder), diffStat(folder)])
  const { branch, ahead, behind, untracked, clean } = listed
  const newFiles = untracked.length
  return { branch, ahead, behind, ...totals, changedFiles: totals.changedFiles + newFiles, newFiles, clean }
}

export async function statusDetailed(folder: string): Promise<DetailedStatus> {
  const options = ['--porcelain=v2', '--branch', '-z', '--untracked-files=all', '--ignore-submodules=dirty']
  const [prefix, text] = await Promise.all([
    git(folder, ['rev-parse', '--show-prefix']),
    git(folder, ['status', ...options, '--', '.']),
  ])
  return parseStatus(text, prefix.trimEnd().length)
}

/** Whether nothing but ignored files differs from the last commit. */
export async function isClean(folder: string): Promise<boolean> {
  return (await statusDetailed(folder)).clean
}

/** Each path once. */
export function changedPaths({ staged, modified, untracked, added, removed }: DetailedStatus): string[] {
  return [...new Set([...staged, ...modified, ...untracked, ...added, ...removed])]
}

/** Git prints paths from the top of the repository on, whichever folder it runs in. */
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
    changedFiles: 0,
    clean: true,
  }
  const lines = text.split('\0')
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? ''
    const fields = line.split(' ')
    const [kind, states = ''] = fields
    if (kind === '#') {
      if (states === 'branch.head' && fields[2] !== '(detached)') found.branch = fields.slice(2).join(' ')
      if (states === 'branch.ab') [found.ahead, found.behind] = [Number(fields[2]), -Number(fields[3])]
      continue
    }
    const pathAt = fieldsBeforePath[kind ?? '']
    if (pathAt === undefined) continue
    // The next entry is where the file was before.
    if (kind === '2') at++
    const path = fields.slice(pathAt).join(' ').slice(prefixLength)
    // A repository within the folder, which is a project of its own.
    if (kind === '?' && path.endsWith('/')) continue
    found.changedFiles++
    if (kind === '?') {
      found.untracked.push(path)
      continue
    }
    if (kind === 'u') found.inConflict.push(path)
    else if (!states.startsWith('.')) found.staged.push(path)
    if (states.includes('D') && kind !== 'u') found.removed.push(path)
    else if (states.includes('A') && kind !== 'u') found.added.push(path)
    else found.modified.push(path)
  }
  return { ...found, clean: found.changedFiles === 0 }
}

const fieldsBeforePath: Readonly<Record<string, number>> = { 1: 8, 2: 9, u: 10, '?': 1 }
