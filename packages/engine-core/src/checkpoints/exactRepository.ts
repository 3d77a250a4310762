import { createHash } from 'node:crypto'
import { existsSync, type Stats } from 'node:fs'
import { copyFile, lstat, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { isPathInside, resolveDefaultHomeDir } from '@loomdesk/engine-shared'
import { resolveRealPath } from '../access/index.ts'
import {
  copyIndex,
  GitError,
  type GitSetting,
  leaveOutInstalled,
  readExactSettings,
  runGit,
  snapshotSettings,
} from '../git/index.ts'
import { ClosedFiles } from './closedFiles.ts'

/** Larger files are left out unless they are committed: a repository would grow by each state of a database. */
const MAX_BYTES = 50 * 1024 * 1024

/**
 * So many files are looked at in parallel, which keeps the disk busy. All files of a large folder at once would cost the
 * process hundreds of megabytes, with which it starts each program slower from then on.
 */
const LOOKS_AT_ONCE = 32

/**
 * With 100,000 files, the sum over an index takes as long as the rest of its writing. Only `git fsck` looks at it. Older versions
 * than 2.40 write it all the same.
 */
const withoutIndexSum: GitSetting = ['index.skipHash', 'true']

/** The files of a folder as they were. */
export interface Capture {
  tree: string
  /** What each file that was too large looked like then, by its path. */
  leftOut: Readonly<Record<string, string>>
}

/** A file in the repository's index. */
interface Entry {
  /** Its mode and its content, as git names them. */
  info: string
  path: string
}

/** What lies at a path, if anything does. */
interface Found {
  path: string
  found: Stats | undefined
}

interface Places {
  workTree: string
  /** Where the folder lies in it, with a slash behind. */
  prefix: string
  objects: string
  /** The repository's own index. */
  index: string
  settings: GitSetting[]
}

/**
 * Takes files in and puts them back byte for byte, whatever the attributes and settings of their repository say of line ends
 * and encodings. For this it has a git directory of its own, whose objects lie in the repository.
 */
export class ExactRepository {
  readonly #folder: string
  readonly #directory: string
  readonly #closed: ClosedFiles
  #places: Promise<Places> | undefined

  /** `root` is the session's own folder, beside those of other sessions. */
  constructor({ folder, root }: { folder: string; root: string }) {
    this.#folder = folder
    // A session can move to another folder, and its sub-folders to another repository.
    this.#directory = join(root, createHash('sha256').update(folder).digest('hex').slice(0, 16))
    this.#closed = new ClosedFiles(folder, closedBeside(this.indexPath))
  }

  /** Where its index and other passing files lie. */
  get indexPath(): string {
    return join(this.#directory, 'index')
  }

  /** Where the files of the repository lie, and the folder in them. Fails where there is no repository. */
  findPlace(): Promise<Pick<Places, 'workTree' | 'prefix'>> {
    return this.#open()
  }

  /**
   * In a home folder, only what its repository follows is taken in: people keep their settings that way, and all else there may
   * be a hundred gigabytes.
   */
  get isHome(): boolean {
    const home = resolveDefaultHomeDir()
    return home !== undefined && isPathInside(resolveRealPath(this.#folder), resolveRealPath(home))
  }

  /** Takes the files in as they are now, ignored ones excepted. */
  async capture(): Promise<Capture> {
    try {
      return await this.#captureFrom(await this.#findIndex())
    } catch (error) {
      if (!(error instanceof GitError) || error.exitCode === undefined) throw error
      // An old index may be damaged, or know what git has cleared away. All else fails again.
      return this.#captureFrom(undefined)
    }
  }

  /** Which of some files not everybody may read. They are to be put back by themselves. */
  listClosed(paths: readonly string[]): string[] {
    const modes = this.#closed.read() ?? {}
    return paths.filter((path) => Object.hasOwn(modes, path))
  }

  /**
   * Changes the files that differ between what `capture` has just answered and another tree, and no others. `closed` names them
   * where not everybody may read them.
   */
  async restore(from: string, to: string, closed: readonly string[] = []): Promise<void> {
    await rm(`${this.indexPath}.lock`, { force: true })
    const args = ['read-tree', '-m', '-u', from, to]
    if (closed.length === 0) await this.#git(args)
    else await this.#closed.whileWriting(closed, () => this.#git(args, { writesClosed: true }))
  }

  /** Like `restore`, for some paths alone, also where they have changed since the last capture. */
  async restorePaths(to: string, paths: readonly string[]): Promise<void> {
    const args = ['--literal-pathspecs', 'restore', `--source=${to}`, '--staged', '--worktree']
    const write = (some: readonly string[], writesClosed: boolean) =>
      this.#git([...args, '--pathspec-from-file=-', '--pathspec-file-nul'], { input: some.join('\0'), writesClosed })
    const added = ['diff-index', '--cached', '--diff-filter=A', '--no-renames', '--name-only', '--relative', '-z', to]
    const gone = new Set(await this.#list(added))
    const coming = paths.filter((path) => !gone.has(path))
    const folders = new Set(coming.flatMap(listParents))
    // Git fails for a deleted file whose folder has become a file meanwhile. The name of one that has become a folder means
    // all of that folder, whose files are put back one by one.
    const going = paths.filter((path) => gone.has(path) && !folders.has(path))
    if (going.length > 0) await write(going, false)
    const closed = new Set(this.listClosed(coming))
    const open = coming.filter((path) => !closed.has(path))
    if (closed.size > 0) await this.#closed.whileWriting([...closed], () => write([...closed], true))
    if (open.length > 0) await write(open, false)
  }

  /** Which of some files the last capture holds as they were. */
  async listHeld(paths: readonly string[]): Promise<string[]> {
    const entries = await this.#list(['--literal-pathspecs', 'ls-files', '-v', '-z', '--', ...paths])
    return entries.flatMap((entry) => (entry.startsWith('H ') ? entry.slice(2) : []))
  }

  /** Answers a tree with some files as they lie in another working tree. Those that are missing there go. */
  async replace(tree: string, paths: readonly string[], workTree: string): Promise<string> {
    const index = `${this.indexPath}.replaced`
    await clear(index)
    await this.#git(['read-tree', tree], { index })
    await this.#takeIn(paths, { index, workTree })
    const answer = await this.#git(['write-tree'], { index })
    await clear(index)
    return answer.trim()
  }

  /** The index of this session or of the last one in the folder, which knows most files. */
  async #findIndex(): Promise<string | undefined> {
    if (existsSync(this.indexPath)) return this.indexPath
    const sessions = dirname(dirname(this.#directory))
    const names = await readdir(sessions).catch(() => [])
    const paths = names.map((name) => join(sessions, name, this.#directory.slice(-16), 'index'))
    const found = await Promise.all(
      paths.map(async (path) => ({ path, time: (await stat(path).catch(() => undefined))?.mtimeMs ?? 0 })),
    )
    const newest = found.toSorted((a, b) => b.time - a.time)[0]
    return newest && newest.time > 0 ? newest.path : undefined
  }

  async #captureFrom(known: string | undefined): Promise<Capture> {
    const index = `${this.indexPath}.next`
    // Left by a process that was killed.
    await clear(index)
    const { index: tracked } = await this.#open()
    const closed = this.#findNotes(known)
    const [begun, unchanged] = await Promise.all([
      known === undefined ? this.#begin(index) : [],
      // A change of its mode alone makes git list a file, too.
      closed ? [] : this.#lookAtAll(known),
    ])
    if (known !== undefined) await copyIndex(known, index)

    const here = ['--', '.', ...leaveOutInstalled(this.#folder)]
    const state = await describeFile(tracked)
    const isOfOther = known !== undefined && known !== this.indexPath
    const isOutdated = isOfOther && (await readText(stateBeside(known))) !== state
    const [changed, added, ignored, special, formerly] = await Promise.all([
      this.#list(['diff-files', '--name-only', '--relative', '--ignore-submodules=all', '-z', ...here], { index }),
      this.isHome
        ? this.#listFollowedSince(index)
        : this.#list(['ls-files', '--others', '--exclude-standard', '-z', ...here], { index }),
      // Git tracks them all the same.
      isOutdated
        ? this.#listRepository(['ls-files', '--cached', '--ignored', '--exclude-standard', '-z', '--', '.'])
        : [],
      isOutdated ? this.#listSpecial() : begun,
      isOutdated ? this.#list(['ls-files', '-v', '-z'], { index }) : [],
    ])
    // As people do with their local settings.
    const passedOver = special.filter(({ info }) => !info.startsWith('160000'))
    const others = new Set(passedOver.map(({ path }) => path))
    const again = formerly.flatMap((entry) =>
      entry.startsWith('S ') && !others.has(entry.slice(2)) ? entry.slice(2) : [],
    )
    const paths = [...changed, ...added, ...ignored, ...again].filter((path) => !others.has(path))
    const { entries, present, gone, leftOut } = await this.#divide(paths, new Set(isOutdated ? paths : changed))
    this.#closed.note(closed ?? {}, [...unchanged, ...entries])
    if (again.length > 0) {
      await this.#git(['update-index', '--no-skip-worktree', '-z', '--stdin'], { index, input: again.join('\0') })
    }
    if (passedOver.length > 0) await this.#passOver(passedOver, index)
    if (present.length > 0) await this.#takeIn(present, { index })
    if (gone.length > 0) {
      await this.#git(['update-index', '--force-remove', '-z', '--stdin'], { index, input: gone.join('\0') })
    }
    const tree = await this.#git(['write-tree'], { index })
    if (known !== this.indexPath) await writeFile(stateBeside(this.indexPath), state)
    await rename(index, this.indexPath)
    return { tree: tree.trim(), leftOut }
  }

  async #listFollowedSince(index: string): Promise<string[]> {
    const args = ['ls-files', '-z', '--', '.']
    const known = new Set(await this.#list(args, { index }))
    return (await this.#listRepository(args)).filter((path) => !known.has(path))
  }

  /** Which files have to be taken in, and which the index must not know any more. Some of them may be committed. */
  async #divide(paths: readonly string[], known: ReadonlySet<string>) {
    const entries = await this.#look(paths)
    const mayBeTracked = entries.some(({ path, found }) => found && found.size > MAX_BYTES && known.has(path))
    const tracked = new Set(mayBeTracked ? await this.#listRepository(['ls-files', '-z', '--', '.']) : [])
    const present: string[] = []
    const gone: string[] = []
    const leftOut: Record<string, string> = {}
    for (const { path, found } of entries) {
      // A repository within the folder is a project of its own.
      if (path.endsWith('/')) continue
      const isFile = found?.isFile() || found?.isSymbolicLink()
      const isLarge = isFile && found && found.size > MAX_BYTES && !tracked.has(path)
      if (isLarge) leftOut[path] = describe(found)
      if (isFile && !isLarge) present.push(path)
      else if (known.has(path)) gone.push(path)
    }
    return { entries, present, gone, leftOut }
  }

  /** The modes that this session has noted, or else those beside the index of another one. */
  #findNotes(index: string | undefined): ReturnType<ClosedFiles['read']> {
    const ofOther = index === undefined ? undefined : new ClosedFiles(this.#folder, closedBeside(index))
    return this.#closed.read() ?? ofOther?.read()
  }

  async #lookAtAll(index: string | undefined): Promise<Found[]> {
    const args = ['ls-files', '-z', '--', '.']
    return this.#look(await (index === undefined ? this.#listRepository(args) : this.#list(args, { index })))
  }

  async #look(paths: readonly string[]): Promise<Found[]> {
    const answers: Found[] = []
    const left = paths.entries()
    const goOn = async () => {
      for (const [at, path] of left) {
        answers[at] = { path, found: await lstat(join(this.#folder, path)).catch(() => undefined) }
      }
    }
    await Promise.all(Array.from({ length: LOOKS_AT_ONCE }, goOn))
    return answers
  }

  /**
   * Takes in what the repository tracks. Where reading takes long, files are known by their time. Answers what `#listSpecial` has
   * found.
   */
  async #begin(index: string): Promise<Entry[]> {
    const [tracked, special, lfs, large] = await Promise.all([
      this.#listRepository(['ls-files', '-z', '--', '.']),
      this.#listSpecial(),
      this.#listRepository(['ls-files', '--stage', '-z', '--', ':(attr:filter=lfs)']),
      this.#listLarge(),
    ])
    const byTime = [...lfs, ...large]
    if (byTime.length > 0) {
      await this.#git(['update-index', '-z', '--index-info'], { index, input: byTime.join('\0') })
      const tree = (await this.#git(['write-tree', '--missing-ok'], { index })).trim()
      await copyIndex((await this.#open()).index, index)
      // Leaves the time of each file that is in the tree.
      await runGit(this.#folder, ['read-tree', '--reset', '-i', tree], { index, settings: snapshotSettings })
    }
    const known = new Set([
      ...special.map(({ path }) => path),
      ...byTime.map((entry) => entry.slice(entry.indexOf('\t') + 1)),
    ])
    await this.#takeIn(
      tracked.filter((path) => !known.has(path)),
      { index },
    )
    return special
  }

  /** Files from 100 kB on that lie on the disk as they are committed, which their sizes tell. */
  async #listLarge(): Promise<string[]> {
    const { settings } = await this.#open()
    // Git would fetch what a partial clone lacks, to know its size.
    if (settings.some(([name]) => name.endsWith('.promisor'))) return []
    const list = await runGit(this.#folder, ['ls-tree', '-r', '-l', '-z', 'HEAD', '--', '.'], {
      maxBytes: Infinity,
    }).catch((error: unknown) => {
      // There is no commit yet.
      if (error instanceof GitError && error.exitCode === 128) return { stdout: '' }
      throw error
    })
    const found = await Promise.all(
      Array.from(
        list.stdout.matchAll(/(?:^|\0)(\d+ blob \w+) +(\d{6,})\t([^\0]+)/g),
        async ([, info = '', size, path = '']) => {
          const file = await lstat(join(this.#folder, path)).catch(() => undefined)
          return file?.size === Number(size) ? { info, path } : []
        },
      ),
    )
    const same = found.flat()
    if (same.length === 0) return []
    // A filter could change the contents and leave the size.
    const input = same.map(({ path }) => path).join('\0')
    const { stdout } = await runGit(this.#folder, ['check-attr', '-z', '--stdin', 'filter'], {
      input,
      maxBytes: Infinity,
    })
    const fields = stdout.split('\0')
    return same.flatMap(({ info, path }, at) => (fields[3 * at + 2] === 'unspecified' ? `${info}\t${path}` : []))
  }

  /** What the repository tracks but is not taken in: repositories inside, and files that git passes over. */
  async #listSpecial(): Promise<Entry[]> {
    const args = ['ls-files', '--stage', '-v', '-z', '--', '.']
    const { stdout } = await runGit(this.#folder, args, { maxBytes: Infinity })
    const entries = stdout.matchAll(/(?:^|\0)(?:[a-zS] |. (?=160000))([^\0\t]+)\t([^\0]+)/g)
    return Array.from(entries, ([, info = '', path = '']) => ({ info, path }))
  }

  /** Lets them stay as they are committed. */
  async #passOver(entries: readonly Entry[], index: string): Promise<void> {
    await this.#git(['update-index', '-z', '--index-info'], { index, input: describeEntries(entries) })
    const paths = entries.map(({ path }) => path).join('\0')
    await this.#git(['update-index', '--skip-worktree', '-z', '--stdin'], { index, input: paths })
  }

  /** Leaves out what cannot be read, such as a file that another program has locked. */
  async #takeIn(paths: readonly string[], place: { index: string; workTree?: string }): Promise<void> {
    const { prefix } = await this.#open()
    const left = new Set(paths)
    while (left.size > 0) {
      try {
        const input = [...left].join('\0')
        await this.#git(['update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { ...place, input })
        return
      } catch (error) {
        const [, path = ''] = /^fatal: Unable to process path (.+)$/m.exec(String(error)) ?? []
        if (!left.delete(path.slice(prefix.length))) throw error
      }
    }
  }

  async #list(args: readonly string[], options?: { index: string }): Promise<string[]> {
    return splitList(await this.#git(args, options))
  }

  /** Asks the repository itself. */
  async #listRepository(args: readonly string[]): Promise<string[]> {
    return splitList((await runGit(this.#folder, args, { maxBytes: Infinity })).stdout)
  }

  async #git(
    args: readonly string[],
    {
      index = this.indexPath,
      workTree,
      ...run
    }: { index?: string; input?: string; workTree?: string; writesClosed?: boolean } = {},
  ): Promise<string> {
    const { settings, objects, prefix, ...places } = await this.#open()
    const folder = workTree === undefined ? this.#folder : join(workTree, prefix)
    const { stdout } = await runGit(folder, args, {
      repository: { directory: this.#directory, objects, workTree: workTree ?? places.workTree },
      index,
      ...run,
      filters: settings,
      settings: [...snapshotSettings, withoutIndexSum],
      maxBytes: Infinity,
    })
    return stdout
  }

  #open(): Promise<Places> {
    this.#places ??= this.#prepare()
    return this.#places
  }

  /** Takes over what the repository alone knows of the folder: its format, attributes and ignored files. */
  async #prepare(): Promise<Places> {
    const files = ['index', 'objects', 'info/exclude', 'info/attributes'].flatMap((name) => ['--git-path', name])
    const [answer, settings] = await Promise.all([
      runGit(this.#folder, ['rev-parse', '--show-toplevel', '--show-prefix', '--show-object-format', ...files]),
      readExactSettings(this.#folder),
    ])
    const [workTree = '', prefix = '', format = '', ...paths] = answer.stdout.split(/\r?\n/)
    const [index = '', objects = '', exclude = '', attributes = ''] = paths.map((path) => resolve(this.#folder, path))
    const own = (name: string) => join(this.#directory, name)
    await Promise.all(['info', 'refs'].map((name) => mkdir(own(name), { recursive: true })))
    const version = format === 'sha1' ? 'repositoryFormatVersion = 0' : 'repositoryFormatVersion = 1'
    const extension = format === 'sha1' ? '' : `[extensions]\nobjectFormat = ${format}\n`
    await writeFile(own('config'), `[core]\n${version}\nbare = false\n${extension}`)
    await writeFile(own('HEAD'), 'ref: refs/heads/none\n')
    await writeFile(own(FOLDER), this.#folder)
    await writeFile(own('info/attributes'), `${await readText(attributes)}\n* -text -ident -working-tree-encoding\n`)
    await rm(own('info/exclude'), { force: true })
    if (existsSync(exclude)) await copyFile(exclude, own('info/exclude'))

    const repository = dirname(objects)
    const storage = settings.findLast(([name]) => name === 'lfs.storage')?.[1] ?? 'lfs'
    return { workTree, prefix, objects, index, settings: [...settings, ['lfs.storage', resolve(repository, storage)]] }
  }
}

/** The folders in which a session has had checkpoints. */
export async function listFolders(root: string): Promise<string[]> {
  const names = await readdir(root).catch(() => [])
  const folders = await Promise.all(names.map((name) => readText(join(root, name, FOLDER))))
  return folders.filter((folder) => folder !== '')
}

/** A file that names the folder of a git directory. */
const FOLDER = 'folder'

/** Beside the index of a session: how that of the repository was when the session has looked for what it tracks. */
const stateBeside = (index: string) => `${index}.tracked`

/** Beside the index of a session: the modes of files that not everybody may read. */
const closedBeside = (index: string) => `${index}.closed`

/** The folders in which a path lies. */
const listParents = (path: string) => Array.from(path.matchAll(/\//g), ({ index }) => path.slice(0, index))

const describeEntries = (entries: readonly Entry[]) => entries.map(({ info, path }) => `${info}\t${path}`).join('\0')

const describe = ({ size, mtimeMs }: Stats) => `${size} ${mtimeMs}`

const describeFile = (path: string) => stat(path).then(describe, () => '')

const readText = (path: string) => readFile(path, 'utf8').catch(() => '')

const splitList = (text: string) => text.split('\0').filter((entry) => entry !== '')

const clear = (index: string) => Promise.all([index, `${index}.lock`].map((path) => rm(path, { force: true })))
