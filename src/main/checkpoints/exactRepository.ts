import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, lstat, mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import {
  copyIndex,
  GitError,
  type GitSetting,
  leaveOutInstalled,
  readExactSettings,
  runGit,
  snapshotSettings,
} from '@loomdesk/engine-core'

/** Larger files are left out unless they are committed: a repository would grow by each state of a database. */
const MAX_BYTES = 50 * 1024 * 1024

/** The files of a folder as they were. */
export interface Capture {
  tree: string
  /** What each file that was too large looked like then, by its path. */
  leftOut: Readonly<Record<string, string>>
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
  #places: Promise<Places> | undefined

  /** `root` is the session's own folder, beside those of other sessions. */
  constructor({ folder, root }: { folder: string; root: string }) {
    this.#folder = folder
    // A session can move to another folder, and its sub-folders to another repository.
    this.#directory = join(root, createHash('sha256').update(folder).digest('hex').slice(0, 16))
  }

  /** Where its index and other passing files lie. */
  get indexPath(): string {
    return join(this.#directory, 'index')
  }

  /** Takes the files in as they are now, ignored ones excepted. */
  async capture(): Promise<Capture> {
    try {
      return await this.#captureFrom(await this.#findIndex())
    } catch (error) {
      if (!(error instanceof GitError) || !/^error: invalid object/m.test(error.message)) throw error
      // Git has cleared away what an old index knows.
      return this.#captureFrom(undefined)
    }
  }

  /** Changes the files that differ between what `capture` has just answered and another tree, and no others. */
  async restore(from: string, to: string): Promise<void> {
    await rm(`${this.indexPath}.lock`, { force: true })
    await this.#git(['read-tree', '-m', '-u', from, to])
  }

  /** The same for some of the paths, whatever has become of them since. */
  async restorePaths(to: string, paths: readonly string[]): Promise<void> {
    const args = ['--literal-pathspecs', 'restore', `--source=${to}`, '--staged', '--worktree']
    await this.#git([...args, '--pathspec-from-file=-', '--pathspec-file-nul'], { input: paths.join('\0') })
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
    await this.#open()
    if (known !== undefined) await copyIndex(known, index)
    if (known !== this.indexPath) await this.#takeInTracked(index, known !== undefined)

    const here = ['--', '.', ...leaveOutInstalled(this.#folder)]
    const [changed, added] = await Promise.all([
      this.#list(['diff-files', '--name-only', '--relative', '--ignore-submodules=all', '-z', ...here], { index }),
      this.#list(['ls-files', '--others', '--exclude-standard', '-z', ...here], { index }),
    ])
    const { present, gone, leftOut } = await this.#divide(changed, added)
    if (present.length > 0) await this.#takeIn(present, { index })
    if (gone.length > 0) {
      await this.#git(['update-index', '--force-remove', '-z', '--stdin'], { index, input: gone.join('\0') })
    }
    const tree = await this.#git(['write-tree'], { index })
    await rename(index, this.indexPath)
    return { tree: tree.trim(), leftOut }
  }

  /** Which files have to be taken in, and which are no longer to be known. */
  async #divide(changed: readonly string[], added: readonly string[]) {
    // A repository within the folder is a project of its own.
    const paths = [...changed, ...added.filter((path) => !path.endsWith('/'))]
    const entries = await Promise.all(
      paths.map(async (path) => ({ path, found: await lstat(join(this.#folder, path)).catch(() => undefined) })),
    )
    const hasLarge = entries.some(({ found }) => found && found.size > MAX_BYTES)
    const tracked = new Set(hasLarge ? await this.#listRepository(['ls-files', '-z', '--', '.']) : [])
    const present: string[] = []
    const gone: string[] = []
    const leftOut: Record<string, string> = {}
    const known = new Set(changed)
    for (const { path, found } of entries) {
      const isFile = found?.isFile() || found?.isSymbolicLink()
      const isLarge = isFile && found && found.size > MAX_BYTES && !tracked.has(path)
      if (isLarge) leftOut[path] = `${found.size} ${found.mtimeMs}`
      if (isFile && !isLarge) present.push(path)
      else if (known.has(path)) gone.push(path)
    }
    return { present, gone, leftOut }
  }

  /**
   * Begins with what the repository tracks. Files that it passes over, such as the person's local settings, stay as they are
   * committed. Those of Git LFS are known by their time, since reading them takes long.
   */
  async #takeInTracked(index: string, isCopied: boolean): Promise<void> {
    const own = { index, settings: snapshotSettings }
    const [entries, lfs, ignored] = await Promise.all([
      this.#listRepository(['ls-files', '--stage', '-v', '-z', '--', '.']),
      isCopied ? [] : this.#listRepository(['ls-files', '-z', '--', ':(attr:filter=lfs)']),
      isCopied
        ? this.#listRepository(['ls-files', '--cached', '--ignored', '--exclude-standard', '-z', '--', '.'])
        : [],
    ])
    const ofLfs = new Set(lfs)
    const tracked = entries.flatMap((entry) => {
      const [, tag = '', mode = '', id = '', path = ''] = /^(\S) (\d+) (\w+) \d\t([^]+)$/.exec(entry) ?? []
      return mode === '160000' ? [] : { isPassedOver: /[a-zS]/.test(tag), info: `${mode} ${id}\t${path}\0`, path }
    })
    const passedOver = tracked.filter((one) => one.isPassedOver)
    if (ofLfs.size > 0) {
      const input = tracked.flatMap(({ info, path }) => (ofLfs.has(path) ? info : [])).join('')
      await this.#git(['update-index', '-z', '--index-info'], { index, input })
      const tree = (await this.#git(['write-tree', '--missing-ok'], { index })).trim()
      await copyIndex((await this.#open()).index, index)
      // Leaves the time of each file that is in the tree.
      await runGit(this.#folder, ['read-tree', '-m', tree], own)
    }
    if (passedOver.length > 0) {
      await this.#git(['update-index', '-z', '--index-info'], {
        index,
        input: passedOver.map(({ info }) => info).join(''),
      })
      const input = passedOver.map(({ path }) => path).join('\0')
      await this.#git(['update-index', '--skip-worktree', '-z', '--stdin'], { index, input })
    }
    const files = isCopied
      ? ignored
      : tracked.flatMap(({ isPassedOver, path }) => (isPassedOver || ofLfs.has(path) ? [] : path))
    await this.#takeIn([...new Set(files)], { index })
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

  async #list(args: readonly string[], options: { index: string }): Promise<string[]> {
    return splitList(await this.#git(args, options))
  }

  /** Asks the repository itself. */
  async #listRepository(args: readonly string[]): Promise<string[]> {
    return splitList((await runGit(this.#folder, args, { maxBytes: Infinity })).stdout)
  }

  async #git(
    args: readonly string[],
    { index = this.indexPath, input, workTree }: { index?: string; input?: string; workTree?: string } = {},
  ): Promise<string> {
    const { settings, objects, prefix, ...places } = await this.#open()
    const folder = workTree === undefined ? this.#folder : join(workTree, prefix)
    const { stdout } = await runGit(folder, args, {
      repository: { directory: this.#directory, objects, workTree: workTree ?? places.workTree },
      index,
      input,
      filters: settings,
      settings: snapshotSettings,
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
    const rules = await readFile(attributes, 'utf8').catch(() => '')
    await writeFile(own('info/attributes'), `${rules}\n* -text -ident -working-tree-encoding\n`)
    await rm(own('info/exclude'), { force: true })
    if (existsSync(exclude)) await copyFile(exclude, own('info/exclude'))

    const repository = dirname(objects)
    const storage = settings.findLast(([name]) => name === 'lfs.storage')?.[1] ?? 'lfs'
    return { workTree, prefix, objects, index, settings: [...settings, ['lfs.storage', resolve(repository, storage)]] }
  }
}

const splitList = (text: string) => text.split('\0').filter((entry) => entry !== '')

const clear = (index: string) => Promise.all([index, `${index}.lock`].map((path) => rm(path, { force: true })))
