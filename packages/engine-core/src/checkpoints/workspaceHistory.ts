import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { isPathInside, type WorkspaceDiffEntry } from '@loomdesk/engine-shared'
import { lstatIfPresent, withFileLock } from '@loomdesk/engine-shared/storage'
import { resolveRealPath } from '../access/index.ts'
import {
  captureFiles,
  GitError,
  type GitRun,
  INSTALLED_FOLDERS,
  mayHaveRepository,
  runGit,
  snapshotSettings,
} from '../git/index.ts'
import { convertState } from './convertedStates.ts'
import { type Capture, ExactRepository } from './exactRepository.ts'

interface Place {
  /** It may be any folder of a repository. Nothing beside it is read or changed. */
  folder: string
  sessionId: string
  /** Where the session keeps what belongs to its checkpoints. */
  root: string
}

export interface FileChange {
  path: string
  /** Nothing where there is no file. */
  left: string | undefined
  right: string | undefined
}

interface FileText extends Pick<WorkspaceDiffEntry, 'leftOut'> {
  text: string
}

/** How the messages of states begin that hold files as they were on the disk. */
const EXACT = 'Exact files'
/** The files as they were when an earlier version had kept its last state, both ways. */
const REFERENCE = { exact: 'reference-exact', converted: 'reference-converted' }

/** Putting many files back takes time. */
const PATIENCE_MS = 60_000

/** Keeps states of a session's folder in its repository, beside branches, index and working tree. */
export class WorkspaceHistory {
  readonly #place: Place
  readonly #exact: ExactRepository
  #captured: Capture | undefined

  constructor(place: Place) {
    this.#place = place
    this.#exact = new ExactRepository(place)
  }

  /** Whether the folder belongs to a repository, and is not left out there as a whole. */
  async isAvailable(): Promise<boolean> {
    if (!mayHaveRepository(this.#place.folder)) return false
    try {
      if ((await this.#exact.findPlace()).prefix === '') return true
      await this.#git(['check-ignore', '--quiet', '--no-index', '.'])
      return false
    } catch (error) {
      if (!(error instanceof GitError)) throw error
      // Exit code 1: the folder is not ignored. Any other means that there is no repository.
      return error.exitCode === 1
    }
  }

  /** Where the files of its repository lie, and which commit is checked out there, if there is one. */
  async describeRepository(): Promise<{ root: string; currentHead?: string }> {
    const { workTree: root } = await this.#exact.findPlace()
    const head = (await this.#git(['rev-parse', '--revs-only', 'HEAD'])).trim()
    return { root, ...(head !== '' && { currentHead: head }) }
  }

  /**
   * Lets no other undo run in the same files meanwhile, not even one of another process. Whoever only waits for one hands in
   * nothing to do.
   */
  async whileAlone<T>(work: () => T | Promise<T>): Promise<T> {
    const { workTree } = await this.#exact.findPlace()
    const name = createHash('sha256').update(workTree).digest('hex').slice(0, 16)
    return withFileLock(join(dirname(this.#place.root), `${name}.undo`), work, { timeoutMs: PATIENCE_MS })
  }

  /** Takes the files in as they are now, ignored ones excepted, and answers their tree. */
  async capture(): Promise<string> {
    this.#captured = await this.#exact.capture()
    return this.#captured.tree
  }

  /** Which of some files the session's last capture holds. Those that git ignores or passes over are none. */
  async findHeld(paths: readonly string[]): Promise<Set<string>> {
    const folder = resolveRealPath(this.#place.folder)
    const inside = paths.filter((path) => isPathInside(folder, path)).map((path) => relative(folder, path))
    const held = inside.length === 0 ? [] : await this.#exact.listHeld(inside)
    return new Set(held.map((path) => join(folder, path)))
  }

  /** Of a home folder, a state holds what git follows alone. Whatever came to it since may have been there before. */
  get holdsAllFiles(): boolean {
    return !this.#exact.isHome
  }

  /** What the last capture has left out because it was too large. */
  get leftOut(): Capture['leftOut'] {
    return this.#captured?.leftOut ?? {}
  }

  /**
   * Keeps a tree until the session is deleted, or another one gets its name. Answers by what git knows it, under the first of
   * the names.
   */
  async keep(tree: string, ...names: readonly [string, ...string[]]): Promise<string> {
    const leftOut = tree === this.#captured?.tree ? this.leftOut : {}
    const input = `${EXACT} of session ${this.#place.sessionId}\n\n${JSON.stringify(leftOut)}\n`
    const commit = await this.#git(['commit-tree', tree, '-F', '-'], { input })
    const updates = names.map((name) => `update ${this.#nameRef(name)} ${commit.trim()}\n`)
    await this.#git(['update-ref', '--stdin'], { input: updates.join('') })
    return this.#nameRef(names[0])
  }

  /** Prepares for states that an earlier version has kept, with line ends that git has changed. */
  async takeOver(...names: readonly string[]): Promise<void> {
    const index = join(this.#place.root, 'index')
    if (!existsSync(index)) return
    await this.keep(await this.capture(), REFERENCE.exact)
    const converted = await captureFiles(this.#place.folder, index, Object.keys(this.leftOut))
    await this.keep(converted, REFERENCE.converted)
    await this.convert(names.map((name) => this.#nameRef(name)))
    await rm(index, { force: true })
  }

  /** Lets states hold the files as they were on the disk, where an earlier version has kept them. */
  async convert(refs: readonly string[]): Promise<void> {
    const states = await this.#listStates('subject')
    const converted = this.#nameRef(REFERENCE.converted)
    const { folder, root } = this.#place
    const needs = { folder, exact: this.#exact, index: join(root, 'converted') }
    for (const ref of new Set(refs)) {
      if (!states.has(converted) || states.get(ref)?.startsWith(EXACT) !== false) continue
      const exact = await this.#findTree(this.#nameRef(REFERENCE.exact))
      await this.keep(await convertState(needs, ref, { exact, converted }), ref.slice(this.#nameRef('').length))
    }
  }

  /** What states have left out because it was too large, in their order. */
  async readLeftOut(refs: readonly string[]): Promise<Capture['leftOut'][]> {
    const states = await this.#listStates('body')
    return refs.map((ref) => JSON.parse(states.get(ref) || '{}'))
  }

  /** The first line of the message of each state, or the one behind it. */
  async #listStates(part: 'subject' | 'body'): Promise<Map<string, string>> {
    const list = await this.#git(['for-each-ref', `--format=%(refname) %(contents:${part})`, this.#nameRef('')])
    return new Map(Array.from(list.matchAll(/^(refs\S+) (.*)$/gm), ([, ref = '', text = '']) => [ref, text]))
  }

  /** Which of some states the repository has. */
  async findKept(refs: readonly string[]): Promise<Set<string>> {
    const states = refs.length > 0 && (await this.isAvailable()) ? await this.#listStates('subject') : new Map()
    return new Set(refs.filter((ref) => states.has(ref)))
  }

  /** By what git knows the state that is kept under a name, if there is one. */
  async find(name: string): Promise<string | undefined> {
    const ref = this.#nameRef(name)
    return (await this.#git(['for-each-ref', '--format=%(refname)', ref])) === '' ? undefined : ref
  }

  /** Whether a state is the same as the one that is kept under a name. */
  async isAt(name: string, tree: string): Promise<boolean> {
    const ref = await this.find(name)
    return ref !== undefined && (await this.listDifferences(ref, tree)).length === 0
  }

  /**
   * Which of some files the ignore rules of a state leave out. Whether they existed then is unknown, so an undo must not
   * remove them.
   */
  async listLeftOut(state: string, paths: readonly string[]): Promise<string[]> {
    if (paths.length === 0) return []
    const index = `${this.#exact.indexPath}.rules`
    const rules = `${index}.files`
    const clear = () =>
      Promise.all([index, `${index}.lock`, rules].map((path) => rm(path, { recursive: true, force: true })))
    await clear()
    await this.#git(['read-tree', state], { index })
    const files = await this.#git(['ls-files', '-z', '--', '.gitignore', ':(glob)**/.gitignore'], { index })
    await this.#git(['checkout-index', `--prefix=${rules}/`, '-z', '--stdin'], { index, input: files })
    const prefix = (await this.#git(['rev-parse', '--show-prefix'])).trimEnd()
    const ownRules = join(rules, prefix, '.gitignore')
    if (!existsSync(ownRules)) {
      await mkdir(dirname(ownRules), { recursive: true })
      await writeFile(ownRules, INSTALLED_FOLDERS.join('\n'))
    }
    const input = paths.map((path) => prefix + path).join('\0')
    const found = await this.#git([`--work-tree=${rules}`, 'check-ignore', '--no-index', '-z', '--stdin'], {
      input,
    }).catch((error: unknown) => {
      // None of them.
      if (error instanceof GitError && error.exitCode === 1) return ''
      throw error
    })
    await clear()
    return found.split('\0').flatMap((path) => (path === '' ? [] : path.slice(prefix.length)))
  }

  /** Answers the tree of a state in which some of the paths are as in another one. */
  async mix(state: string, other: string, paths: readonly string[]): Promise<string> {
    const index = `${this.#exact.indexPath}.mixed`
    await Promise.all([index, `${index}.lock`].map((path) => rm(path, { force: true })))
    await this.#git(['read-tree', state], { index })
    const { prefix } = await this.#exact.findPlace()
    const taken = new Set(paths.map((path) => prefix + path))
    const list = ['diff-tree', '-r', '-z', '--raw', '--no-abbrev', '--no-renames', state, other]
    const differences = await this.#git(list, { maxBytes: Infinity })
    const entries = Array.from(
      differences.matchAll(/:\d+ (\d+) \w+ (\w+) (\w)\0([^\0]+)/g),
      ([, mode = '', id = '', kind = '', path = '']) => ({ info: `${mode} ${id}`, path, isGone: kind === 'D' }),
    ).filter(({ path }) => taken.has(path))
    // A file can take the place of a folder only when nothing is left in that.
    const ordered = entries.toSorted((a, b) => Number(b.isGone) - Number(a.isGone))
    await this.#git(['update-index', '--add', '--replace', '-z', '--index-info'], {
      index,
      input: ordered.map(({ info, path }) => `${info}\t${path}\0`).join(''),
    })
    const tree = await this.#git(['write-tree'], { index })
    await rm(index, { force: true })
    return tree.trim()
  }

  /** Git removes a file before it writes it anew. When it is killed in between, the file is missing or empty. */
  isHalfWritten(path: string): boolean {
    return !lstatIfPresent(join(this.#place.folder, path))?.size
  }

  /** The paths that differ, relative to the folder. Repositories within it are not looked into. */
  async listDifferences(from: string, to: string, { added = false } = {}): Promise<string[]> {
    const options = ['-r', '-z', '--name-only', '--no-renames', '--relative', '--ignore-submodules=all']
    const paths = await this.#git(['diff-tree', ...options, ...(added ? ['--diff-filter=A'] : []), from, to])
    return paths.split('\0').filter((path) => path !== '')
  }

  /** The files that differ, with what git calls their contents on each side. */
  async listChanges(from: string, to: string): Promise<FileChange[]> {
    const options = ['-r', '-z', '--raw', '--no-abbrev', '--no-renames', '--relative', '--ignore-submodules=all']
    const list = await this.#git(['diff-tree', ...options, from, to])
    return Array.from(
      list.matchAll(/:\d+ \d+ (\w+) (\w+) \w+\0([^\0]+)/g),
      ([, before = '', after = '', path = '']) => {
        const [left, right] = [before, after].map((id) => (/^0+$/.test(id) ? undefined : id))
        return { path, left, right }
      },
    )
  }

  /**
   * What is text of at most `maxBytes`, and why the rest is none, by what git calls the contents. The first ones count, up to
   * `maxTotalBytes` together.
   */
  async readTexts(
    ids: readonly string[],
    { maxBytes, maxTotalBytes }: { maxBytes: number; maxTotalBytes: number },
  ): Promise<Map<string, FileText>> {
    if (ids.length === 0) return new Map()
    const read = (format: string, input: readonly string[]) =>
      this.#git(['cat-file', format], { input: `${input.join('\n')}\n`, encoding: 'latin1', maxBytes: Infinity })
    const sizes = (await read('--batch-check=%(objectsize)', ids)).split('\n').map(Number)
    const texts = new Map<string, FileText>(ids.map((id) => [id, { text: '', leftOut: 'large' }]))
    let total = 0
    const small = ids.flatMap((id, at) => {
      const size = sizes[at] ?? 0
      if (size > maxBytes || total + size > maxTotalBytes) return []
      total += size
      return { id, size }
    })
    const contents =
      small.length === 0
        ? ''
        : await read(
            '--batch=%(objectsize)',
            small.map(({ id }) => id),
          )
    let at = 0
    for (const { id, size } of small) {
      const start = contents.indexOf('\n', at) + 1
      texts.set(id, toText(Buffer.from(contents.slice(start, start + size), 'latin1')))
      at = start + size + 1
    }
    return texts
  }

  /** Changes the files that differ between what `capture` has just answered and another state, and no others. */
  async restore(from: string, to: string): Promise<void> {
    const target = await this.#findTree(to)
    const closed = this.#exact.listClosed(await this.listDifferences(from, target))
    const between = closed.length > 0 ? await this.mix(from, target, closed) : from
    if (closed.length > 0) await this.#exact.restore(from, between, closed)
    await this.#exact.restore(between, target)
  }

  /** Like `restore`, for some paths alone, also where they have changed since the last capture. */
  async restorePaths(to: string, paths: readonly string[]): Promise<void> {
    if (paths.length > 0) await this.#exact.restorePaths(await this.#findTree(to), paths)
  }

  async #findTree(state: string): Promise<string> {
    return (await this.#git(['rev-parse', '--verify', `${state}^{tree}`])).trim()
  }

  #nameRef(name: string): string {
    return `${refsOf(this.#place.sessionId)}${name}`
  }

  async #git(
    args: readonly string[],
    options: Pick<GitRun, 'encoding' | 'index' | 'input' | 'maxBytes'> = {},
  ): Promise<string> {
    return (await runGit(this.#place.folder, args, { ...options, settings: snapshotSettings })).stdout
  }
}

function toText(bytes: Buffer): FileText {
  return isUtf8(bytes) && !bytes.includes(0) ? { text: bytes.toString('utf8') } : { text: '', leftOut: 'binary' }
}

/** Removes all that a session has kept. Where there is no repository any more, nothing is left to remove. */
export async function deleteCheckpointRefs(folder: string, sessionId: string): Promise<void> {
  try {
    const { stdout } = await runGit(folder, ['for-each-ref', '--format=delete %(refname)', refsOf(sessionId)])
    if (stdout !== '') await runGit(folder, ['update-ref', '--stdin'], { input: stdout })
  } catch {
    // A session goes, whatever has become of its folder.
  }
}

/** Keeps the states of a session for another one as well, and answers the notes on them for that one. */
export async function copyCheckpoints<Notes>(folder: string, notes: Notes, from: string, to: string): Promise<Notes> {
  const rename = (text: string) => text.replaceAll(refsOf(from), refsOf(to))
  const { stdout } = await runGit(folder, ['for-each-ref', '--format=update %(refname) %(objectname)', refsOf(from)])
  if (stdout !== '') await runGit(folder, ['update-ref', '--stdin'], { input: rename(stdout) })
  return JSON.parse(rename(JSON.stringify(notes))) as Notes
}

function refsOf(sessionId: string): string {
  return `refs/tarvo/checkpoints/${sessionId}/`
}
