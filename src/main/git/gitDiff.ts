import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'
import { copyIndex, type GitRun, type GitSetting } from '@loomdesk/engine-core'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { ChangedFile, GitStatus } from '@loomdesk/ipc/areas/git'
import { findHead, git, isWithoutCommit, splitList } from './git.ts'

type Totals = Pick<GitStatus, 'added' | 'changedFiles' | 'removed'>
type FileName = Pick<ChangedFile, 'path' | 'previousPath'>

/** What settings of people and repositories would change, and no program that they name. */
const fixed = [
  '--no-ext-diff',
  '--no-textconv',
  '--no-color',
  '--find-renames',
  '--relative',
  '--ignore-submodules=dirty',
  '--submodule=short',
  '-O/dev/null',
]
const fixedText = [...fixed, '--src-prefix=a/', '--dst-prefix=b/', '--unified=3', '--inter-hunk-context=0']

const settings: readonly GitSetting[] = [
  ['core.quotePath', 'false'],
  // Nobody reads larger files line by line.
  ['core.bigFileThreshold', '10m'],
  ['core.splitIndex', 'false'],
]

/** Windows takes 32,767 characters in a command. */
const MAX_PATHS_LENGTH = 20_000

/** The lines and files that differ from the last commit, without new files. */
export async function diffStat(folder: string, path = '.'): Promise<Totals> {
  const args = ['--literal-pathspecs', 'diff', ...fixed, '--numstat']
  try {
    return parseNumstat(await git(folder, [...args, 'HEAD', '--', path], { settings }))
  } catch (error) {
    if (isWithoutCommit(error)) return parseNumstat('')
    throw error
  }
}

/** Binary files count, but not their lines. */
export function parseNumstat(text: string): Totals {
  const totals = { added: 0, removed: 0, changedFiles: 0 }
  for (const line of text.split('\n')) {
    if (line.trim() === '') continue
    const [added, removed] = line.split('\t')
    totals.added += Number.parseInt(added ?? '', 10) || 0
    totals.removed += Number.parseInt(removed ?? '', 10) || 0
    totals.changedFiles++
  }
  return totals
}

/** Each file that differs from the last commit, new ones included and ignored ones not. */
export function listChanges(folder: string): Promise<ChangedFile[]> {
  return compare(folder, ['.'], async (base, options) => {
    const [text, conflicts] = await Promise.all([
      git(folder, ['diff', ...fixed, '--raw', '--numstat', '-z', base, '--', '.'], options),
      git(folder, ['ls-files', '--unmerged', '-z', '--', '.']),
    ])
    return parseChanges(text, new Set(splitList(conflicts).map((entry) => entry.slice(entry.indexOf('\t') + 1))))
  })
}

/** The unified diff between the last commit and all files, or some of them. New ones are in it, too. */
export async function diff(folder: string, files: readonly FileName[] = [{ path: '.' }]): Promise<string> {
  let text = ''
  for (const paths of splitByLength(files)) {
    text += await compare(folder, paths, (base, options) =>
      git(folder, ['--literal-pathspecs', 'diff', ...fixedText, base, '--', ...paths], options),
    )
  }
  return text
}

/** Both texts of a file: as it was last committed, and as it is. One that does not exist is empty. */
export async function diffContents(folder: string, path: string): Promise<{ before: string; after: string }> {
  const name = relative(folder, path).split(sep).join('/')
  const [before, after] = await Promise.all([
    git(folder, ['show', '--no-textconv', `HEAD:./${name}`]).catch((error: unknown) => {
      if (isWithoutCommit(error) || /does not exist in|exists on disk, but not in/.test(String(error))) return ''
      throw error
    }),
    readFile(path, 'utf8').catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return ''
      throw error
    }),
  ])
  return { before, after }
}

/** Git compares no files that it does not know. So a copy of its index learns of the new ones. */
async function compare<T>(
  folder: string,
  paths: readonly string[],
  work: (base: string, options: GitRun) => Promise<T>,
): Promise<T> {
  const [place, head, others] = await Promise.all([
    git(folder, ['rev-parse', '--show-object-format', '--git-path', 'index']),
    findHead(folder),
    listNewFiles(folder, paths),
  ])
  const [format = '', indexPath = ''] = place.split('\n')
  const base = head ?? hashEmpty(format, 'tree')
  if (others.length === 0) return work(base, { settings })

  const temporary = await mkdtemp(join(tmpdir(), 'loomdesk-index-'))
  try {
    const index = join(temporary, 'index')
    await copyIndex(resolve(folder, indexPath), index)
    const empty = hashEmpty(format, 'blob')
    const input = others.map((path) => `100644 ${empty}\t${path}\0`).join('')
    await git(folder, ['update-index', '-z', '--index-info'], { index, input, settings })
    return await work(base, { index, settings })
  } finally {
    await rm(temporary, { recursive: true, force: true })
  }
}

/** From the top of the repository on. A repository within the folder is a project of its own. */
async function listNewFiles(folder: string, paths: readonly string[]): Promise<string[]> {
  const args = [
    '--literal-pathspecs',
    'ls-files',
    '--others',
    '--exclude-standard',
    '--full-name',
    '-z',
    '--',
    ...paths,
  ]
  return splitList(await git(folder, args)).filter((path) => !path.endsWith('/'))
}

/** Git knows the empty file and the empty folder without having stored them. */
function hashEmpty(format: string, kind: 'blob' | 'tree'): string {
  return createHash(format).update(`${kind} 0\0`).digest('hex')
}

/** First what has become of each file, then the lines of each. Where a file was renamed, two paths follow. */
function parseChanges(text: string, conflicts: ReadonlySet<string>): ChangedFile[] {
  const fields = text.split('\0')
  const kinds = new Map<string, ChangedFile['kind']>()
  const files: ChangedFile[] = []
  for (let at = 0; at < fields.length - 1; at++) {
    const field = fields[at] ?? ''
    if (field.startsWith(':')) {
      const state = field.split(' ').at(-1)?.[0] ?? ''
      if (state === 'R') at++
      kinds.set(
        fields[++at] ?? '',
        state === 'R' ? 'renamed' : state === 'A' ? 'added' : state === 'D' ? 'deleted' : 'modified',
      )
      continue
    }
    const [added = '', removed = '', ...name] = field.split('\t')
    const previousPath = name.join('\t') === '' ? fields[++at] : undefined
    const path = previousPath === undefined ? name.join('\t') : (fields[++at] ?? '')
    files.push({
      path,
      ...(previousPath !== undefined && { previousPath }),
      kind: kinds.get(path) ?? 'modified',
      added: Number.parseInt(added, 10) || 0,
      removed: Number.parseInt(removed, 10) || 0,
      ...(added === '-' && { isBinary: true }),
      ...(conflicts.has(path) && { isInConflict: true }),
    })
  }
  return files
}

function splitByLength(files: readonly FileName[]): string[][] {
  const parts: string[][] = []
  let length = Infinity
  for (const { path, previousPath } of files) {
    const paths = previousPath === undefined ? [path] : [previousPath, path]
    length += paths.join(' ').length
    if (length > MAX_PATHS_LENGTH) {
      parts.push([])
      length = paths.join(' ').length
    }
    parts.at(-1)?.push(...paths)
  }
  return parts
}
