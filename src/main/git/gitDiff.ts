import { createHash } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { copyIndex, GitError, type GitRun, type GitSetting } from '@loomdesk/engine-core/git'
import { toSlashes } from '@loomdesk/engine-shared'
import { hasErrorCode, withTemporaryFolder } from '@loomdesk/engine-shared/storage'
import type { ChangedFile, ChangedLines, GitStatus } from '@loomdesk/ipc/areas/git'
import { formatIndex } from './formatIndex.ts'
import { git, isWithoutCommit, readFilters, splitList } from './git.ts'
import type { DetailedStatus } from './gitStatus.ts'

type Totals = Pick<GitStatus, 'added' | 'changedFiles' | 'removed'>
type FileName = Pick<ChangedFile, 'path' | 'previousPath'>

/** Options that settings of people and repositories would else change. None of the programs that these name runs. */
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
const patch = ['--src-prefix=a/', '--dst-prefix=b/', '--unified=3', '--inter-hunk-context=0']

const settings: readonly GitSetting[] = [
  ['core.quotePath', 'false'],
  // Nobody reads larger files line by line.
  ['core.bigFileThreshold', '10m'],
  ['core.splitIndex', 'false'],
]

/** The longest diff that is read, which is about 100,000 lines. */
const MAX_DIFF_BYTES = 8 * 1024 * 1024

/** The beginning of a long diff. It fills the tallest window, and a person reads it for longer than the rest takes. */
const FIRST_BYTES = 50_000

/** How many characters of paths go into one command. Windows takes 32,767 in all. */
const MAX_PATHS_LENGTH = 20_000

/** The lines and files that differ from the last commit, without new files. */
export async function diffStat(folder: string, path = '.'): Promise<Totals> {
  const compareWith = async (base: string) =>
    parseNumstat(
      await git(folder, ['--literal-pathspecs', 'diff', ...fixed, '--numstat', base, '--', path], { settings }),
    )
  try {
    return await compareWith('HEAD')
  } catch (error) {
    if (isWithoutCommit(error)) return compareWith((await findPlace(folder)).base)
    throw error
  }
}

/**
 * Answers the same as `diffStat` from an index that holds nothing but the changed files: a large repository has
 * hundreds of thousands of others.
 */
export async function countLines(
  folder: string,
  { committed, added }: DetailedStatus,
  filters: readonly GitSetting[],
): Promise<Totals> {
  // Some of these may have been renamed, which only the whole comparison finds.
  if (added.length > 0) return diffStat(folder)
  if (committed.length === 0) return parseNumstat('')
  return withIndex(folder, { entries: committed }, async (index) =>
    parseNumstat(await git(folder, ['diff', ...fixed, '--numstat', '--', '.'], { index, settings, filters })),
  )
}

/** Adds up what git has counted. Binary files count, but not their lines. */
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

/**
 * Lists each file that differs from the last commit, or from an earlier one, new ones included and ignored ones not.
 */
export function listChanges(folder: string, since?: string): Promise<ChangedFile[]> {
  return compare(folder, ['.'], listFiles, since)
}

/** Lists the changed files with their unified diff, unless that is very long. */
export function readChanges(folder: string): Promise<ChangedLines> {
  return compare(folder, ['.'], async (comparison) => {
    // One git would compare the lines of each file twice, first to count and then to print them.
    const [files, diff] = await Promise.all([
      listFiles(comparison),
      comparison.print(patch, { maxBytes: MAX_DIFF_BYTES }).catch((error: unknown) => {
        const isLong = error instanceof GitError && hasErrorCode(error.cause, 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER')
        if (isLong) return undefined
        throw error
      }),
    ])
    return { files, ...(diff !== undefined && { diff }) }
  })
}

/** Lists the changed files with their unified diff as soon as it can be had: of a long one, only the first lines. */
export function readFirstChanges(folder: string, since?: string): Promise<ChangedLines> {
  return compare(folder, ['.'], readBeginning, since)
}

async function readBeginning(comparison: Comparison): Promise<ChangedLines> {
  const [files, diff] = await Promise.all([listFiles(comparison), comparison.print(patch, { firstBytes: FIRST_BYTES })])
  if (Buffer.byteLength(diff) < FIRST_BYTES) return { files, diff }
  return { files, diff: diff.slice(0, diff.lastIndexOf('\n')), isBeginning: true }
}

/** The unified diff between the last commit and all files, or some of them. New ones are in it, too. */
export async function diff(folder: string, files: readonly FileName[] = [{ path: '.' }]): Promise<string> {
  let text = ''
  for (const paths of splitByLength(files)) text += await compare(folder, paths, ({ print }) => print(patch))
  return text
}

/** Answers both texts of a file: as it was last committed, and as it is. One that does not exist is empty. */
export async function diffContents(folder: string, path: string): Promise<{ before: string; after: string }> {
  const name = toSlashes(relative(folder, path))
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

/** A comparison of some paths with the last commit, or an earlier one. */
interface Comparison {
  /** A merge has left both versions in these files. */
  conflicts: ReadonlySet<string>
  /** Answers what git prints of the differences. */
  print(args: readonly string[], limits?: Pick<GitRun, 'firstBytes' | 'maxBytes'>): Promise<string>
}

async function listFiles({ conflicts, print }: Comparison): Promise<ChangedFile[]> {
  return parseChanges(await print(['--raw', '--numstat', '-z']), conflicts)
}

/**
 * Compares paths with a commit. Git leaves out files that it does not know, so a copy of its index learns of the new
 * ones.
 */
async function compare<T>(
  folder: string,
  paths: readonly string[],
  read: (comparison: Comparison) => Promise<T>,
  since?: string,
): Promise<T> {
  const list = ['ls-files', '--others', '--exclude-standard', '--unmerged', '--full-name', '-t', '-z']
  const [place, listed, filters] = await Promise.all([
    findPlace(folder),
    git(folder, ['--literal-pathspecs', ...list, '--', ...paths], { filters: [] }),
    readFilters(folder),
  ])
  const entries = splitList(listed)
  const conflicts = new Set(
    entries.flatMap((entry) =>
      entry.startsWith('M ') ? [entry.slice(entry.indexOf('\t') + 1 + place.prefix.length)] : [],
    ),
  )
  const run = (index?: string) =>
    read({
      conflicts,
      print: (args, limits) =>
        git(folder, ['--literal-pathspecs', 'diff', ...fixed, ...args, since ?? place.base, '--', ...paths], {
          index,
          settings,
          filters,
          ...limits,
        }),
    })
  // A repository within the folder is a project of its own.
  const added = entries.filter((entry) => entry.startsWith('? ') && !entry.endsWith('/'))
  if (added.length === 0) return run()

  const empty = hashEmpty(place.format, 'blob')
  const news = added.map((entry) => `100644 ${empty}\t${entry.slice(2)}`)
  return withIndex(folder, { copyOf: place.index, entries: news }, run)
}

/**
 * Finds where the repository keeps its index, and what to compare with: the last commit, or the empty folder when there
 * is none yet.
 */
async function findPlace(folder: string) {
  const args = ['rev-parse', '--show-object-format', '--git-path', 'index']
  const read = (text: string) => {
    const [format = '', index = '', prefix = '', head] = text.split('\n')
    return { format, index: resolve(folder, index), prefix, base: head || hashEmpty(format, 'tree') }
  }
  try {
    return read(await git(folder, [...args, '--show-prefix', 'HEAD']))
  } catch (error) {
    if (isWithoutCommit(error)) return read(await git(folder, [...args, '--show-prefix']))
    throw error
  }
}

/** Answers what there was before a commit: the one that it follows, or the empty folder for the first one. */
export async function findStateBefore(folder: string, commit: string): Promise<string> {
  const [parent] = (await git(folder, ['rev-list', '--parents', '--max-count=1', commit])).trim().split(' ').slice(1)
  return parent ?? hashEmpty((await findPlace(folder)).format, 'tree')
}

/** Works with an index of its own, which has these entries, and those of another one when it is a copy. */
async function withIndex<T>(
  folder: string,
  { copyOf, entries }: { copyOf?: string; entries: readonly string[] },
  work: (index: string) => Promise<T>,
): Promise<T> {
  return withTemporaryFolder(async (temporary) => {
    const index = join(temporary, 'index')
    if (copyOf === undefined) await writeFile(index, formatIndex(entries))
    else {
      await copyIndex(copyOf, index)
      const input = entries.map((entry) => `${entry}\0`).join('')
      await git(folder, ['update-index', '-z', '--index-info'], { index, input, settings })
    }
    return work(index)
  })
}

/** Answers the name of the empty file or folder, which git knows without having stored them. */
function hashEmpty(format: string, kind: 'blob' | 'tree'): string {
  return createHash(format).update(`${kind} 0\0`).digest('hex')
}

/**
 * Reads what git prints: first what has become of each file, then the lines of each. Where a file was renamed, two
 * paths follow.
 */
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
