import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { resolveRealPath } from '../access/index.ts'
import type { GitSetting } from './gitSettings.ts'
import { findIndex, mayHaveSettings, mayHoldRepositories, refusePipes } from './repositorySettings.ts'
import { GitError, startGit } from './startGit.ts'

interface Reading {
  /** Of the index file that git is to work with, when it is not the repository's own. */
  index?: string | undefined
  /** Whether git is to read or write the files of the working folder. */
  readsFiles?: boolean
  signal?: AbortSignal | undefined
}

/**
 * Answers the settings that put the person's own filters, or none, in the place of those that the repository brings, or one
 * that lies inside: git looks for changes there as well.
 */
export async function readFilters(cwd: string, options: Reading = {}): Promise<GitSetting[]> {
  const { index, readsFiles = true, signal } = options
  refusePipes(cwd)
  const folders = readsFiles ? [cwd, ...(await listRepositoriesWithin(cwd, { index, signal }))] : [cwd]
  const settings = await Promise.all(folders.map((folder) => readForeignSettings(folder, { readsFiles, signal })))
  // What is Git LFS in one repository may be something else in the next.
  const harmless = new Map(settings.flatMap((one) => one.lfs))
  const filters = settings.flatMap((one) => one.filters)
  return [
    ...filters.map(({ name, own }): GitSetting => {
      return [name, own ?? harmless.get(name) ?? withoutFilter(name)]
    }),
    ...(settings.some((one) => one.hasTransport) ? [...withoutTransport, withoutLfsTransport] : []),
  ]
}

/**
 * Whether files of a repository come out right only through programs that its settings name, as those that it keeps encrypted
 * do. Nothing but the person's own git may write them.
 */
export async function needsForeignFilters(cwd: string): Promise<boolean> {
  const { filters } = await readForeignSettings(cwd)
  return filters.some(({ name, value, own }) => /\.(smudge|process)$/.test(name) && value !== 'cat' && value !== own)
}

/**
 * Answers the settings with which a git directory of its own takes the files of a repository in as they are. Only Git LFS
 * stays at work, since its files are too large to be kept in a repository.
 */
export async function readExactSettings(cwd: string): Promise<GitSetting[]> {
  const all = await listSettings(cwd, `${filterNames}|${placeNames}`)
  const { filters = [], others = [] } = Object.groupBy(all, ({ name }) =>
    name.startsWith('filter.') ? 'filters' : 'others',
  )
  const { lfs = [], other = [] } = divideFilters(new Map(filters.map(({ name, value }) => [name, value])))
  return [
    ...others.map(({ name, value }): GitSetting => [name, value]),
    ...lfs.flat(),
    ...other.flat().map(([name]): GitSetting => [name, withoutFilter(name)]),
    ...withoutTransport,
  ]
}

function withoutFilter(name: string): string {
  // Git LFS starts a program for each of its extensions.
  if (name.startsWith('lfs.')) return 'cat'
  return name.endsWith('.required') ? 'false' : ''
}

/**
 * Finds the repositories inside of a folder's repository, at any depth. Like git it goes by the index, and not by
 * `.gitmodules`.
 */
async function listRepositoriesWithin(
  cwd: string,
  { index, signal }: Pick<Reading, 'index' | 'signal'>,
  known = new Set<string>(),
): Promise<string[]> {
  if (!mayHoldRepositories(cwd, index)) return []
  const run = { index, signal, maxBytes: Infinity }
  const [place, listed] = await Promise.all([
    startGit(cwd, ['rev-parse', '--show-toplevel'], run),
    startGit(cwd, ['ls-files', '--stage', '--full-name', '-z', '--', ':/'], run),
  ]).catch((error: unknown) => {
    // There is no repository, or none with files.
    if (error instanceof GitError && error.exitCode === 128) return []
    throw error
  })
  if (!place || !listed) return []
  const top = place.stdout.replace(/\r?\n$/, '')
  const found = listed.stdout.split('\0').flatMap((entry) => {
    const [, path] = /^160000 \w+ \d\t([^]+)$/.exec(entry) ?? []
    if (path === undefined || !existsSync(join(top, path, '.git'))) return []
    const folder = resolveRealPath(join(top, path))
    // Links could lead around in a circle.
    if (known.has(folder)) return []
    known.add(folder)
    return folder
  })
  const deeper = found.map((folder) => listRepositoriesWithin(folder, { index: findIndex(folder), signal }, known))
  return [...found, ...(await Promise.all(deeper)).flat()]
}

interface ForeignFilter {
  name: string
  value: string
  /** What the person has in its place for all repositories. */
  own: string | undefined
}

interface ForeignSettings {
  filters: ForeignFilter[]
  lfs: GitSetting[]
  /** Whether git would start a program to fetch what a partial clone lacks, or Git LFS one for its files. */
  hasTransport: boolean
}

/** Git LFS is known, and does what it says, unless the settings name programs for it. */
const LFS_FILTER = /^git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?$/

/** What people set in one repository to be known to a server by another key. */
const KNOWN_TRANSPORT = /^(?:[\w-]*|ssh(?: -i [\w~/.-]+| -o ?IdentitiesOnly=yes)*)$/

const filterNames = String.raw`filter\..*\.(clean|smudge|process|required)`
/** Of its extensions, which work like filters, and of what brings its files. It reads their names in any case. */
const lfsPrograms = String.raw`lfs\..*\.(clean|smudge|path|args)`
const transportNames = String.raw`core\.(sshcommand|gitproxy|askpass|alternaterefscommand)|credential\.(.*\.)?helper|remote\..*\.(uploadpack|vcs)|protocol\.(.*\.)?allow`
/** How the file system of a folder works, and what else tells which files count. */
const placeNames = String.raw`core\.(filemode|ignorecase|symlinks|precomposeunicode|longpaths|trustctime|checkstat|excludesfile)|lfs\.storage|remote\..*\.promisor`

/** Files that are not there stay as Git LFS has committed them. */
const withoutLfsTransport: GitSetting = ['lfs.fetchexclude', '*']

const withoutTransport = ['ext', 'file', 'git', 'http', 'https', 'ssh'].map((name): GitSetting => {
  return [`protocol.${name}.allow`, 'never']
})

async function readForeignSettings(
  cwd: string,
  { readsFiles = true, signal }: Pick<Reading, 'readsFiles' | 'signal'> = {},
): Promise<ForeignSettings> {
  const isPartial = mayHaveSettings(cwd, /promisor|partialclone/i)
  const hasPrograms = readsFiles && mayHaveSettings(cwd, /filter|lfs|credential|command|proxy|askpass/i)
  if (!isPartial && !hasPrograms) return { filters: [], lfs: [], hasTransport: false }
  const own = new Map<string, string>()
  const foreign = new Map<string, string>()
  let hasTransport = false
  const names = [filterNames, lfsPrograms, transportNames].join('|')
  for (const { scope, name, value } of await listSettings(cwd, names, signal)) {
    const isForeign = scope === 'local' || scope === 'worktree'
    if (/\.(?:clean|smudge|process|required)$/.test(name)) (isForeign ? foreign : own).set(name, value)
    else if (isForeign) hasTransport ||= /^(?:protocol|lfs)\./.test(name) || !KNOWN_TRANSPORT.test(value)
  }
  const { lfs = [], other = [] } = divideFilters(foreign)
  return {
    filters: other.flat().map(([name, value]) => ({ name, value, own: own.get(name) })),
    lfs: lfs.flat(),
    hasTransport,
  }
}

/** Filters by what they are, with all settings of each. */
function divideFilters(settings: ReadonlyMap<string, string>) {
  const drivers = Map.groupBy(settings, ([name]) => name.slice(0, name.lastIndexOf('.')))
  return Object.groupBy(drivers.values(), (driver) =>
    driver.every(([name, value]) => name.endsWith('.required') || LFS_FILTER.test(value)) ? 'lfs' : 'other',
  )
}

/** The settings of these names in all scopes. Later ones override earlier ones. */
async function listSettings(cwd: string, names: string, signal?: AbortSignal) {
  const list = ['config', '--null', '--show-scope', '--get-regexp', `^(${names})$`]
  const { stdout } = await startGit(cwd, list, { signal }).catch((error: unknown) => {
    // Exit code 1: there are no such settings.
    if (error instanceof GitError && error.exitCode === 1) return { stdout: '' }
    throw error
  })
  const fields = stdout.split('\0')
  return Array.from({ length: Math.floor(fields.length / 2) }, (_, index) => {
    const [name = '', ...value] = (fields[2 * index + 1] ?? '').split('\n')
    return { scope: fields[2 * index], name, value: value.join('\n') }
  })
}
