import { createHash } from 'node:crypto'
import { chmodSync, existsSync, readFileSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import {
  lstatIfPresent,
  readJsonFile,
  writeFileAtomic,
  writeFileAtomicPreservingMode,
  writeJsonAtomic,
} from '@loomdesk/engine-shared/storage'
import { z } from 'zod'

/** What an agent has done to a file in one turn. */
const Change = z.object({
  path: z.string(),
  at: z.number(),
  /** The file as it was, in Base64. Missing when there was none. */
  before: z.string().optional(),
  /** Who could read it. Earlier versions have not noted it. */
  mode: z.number().optional(),
  /** A digest of what the agent has left. Missing until its turn is over. */
  left: z.string().optional(),
})
type Change = z.infer<typeof Change>

interface UndoneFile extends Pick<Change, 'mode' | 'path'> {
  /** Nothing where the undo removes it. */
  contents: Buffer | undefined
  isKept: boolean
}

/** Digests are never empty. */
const NO_FILE = ''

/**
 * Keeps what agents overwrite of files that git ignores or passes over, which no checkpoint holds. They often hold secrets, so
 * they lie in a file of the person's own, and never in a repository.
 */
export class IgnoredFiles {
  readonly #storePath: string

  constructor(storePath: string) {
    this.#storePath = storePath
  }

  /** Call it before an agent changes a file. The first time in a turn counts. */
  remember(path: string, at: number): void {
    const changes = this.#read()
    if (changes.some((change) => change.path === path && change.left === undefined)) return
    const before = readIfFile(path)
    const mode = before && statSync(path).mode & 0o777
    this.#write([...changes, { path, at, before: before?.toString('base64'), mode }])
  }

  /** The files of the turn that is ending. */
  listOpen(): string[] {
    return this.#read().flatMap(({ path, left }) => (left === undefined ? path : []))
  }

  /** Notes how the agent has left them. Those that a checkpoint holds are none of ours. */
  close(isHeld: (path: string) => boolean): void {
    const changes = this.#read()
    if (changes.every(({ left }) => left !== undefined)) return
    this.#write(
      changes.flatMap((change) => {
        if (change.left !== undefined) return change
        const left = digest(readIfFile(change.path))
        return isHeld(change.path) || left === digest(decode(change.before)) ? [] : { ...change, left }
      }),
    )
  }

  /**
   * What an undo would do to the files that agents have changed since a time. One that somebody else has changed stays, or
   * goes back to what they had made of it. So does a link or a folder that has taken its place.
   */
  findUndone(since: number): UndoneFile[] {
    const changes = this.#read().filter(({ at }) => at >= since)
    return [...Map.groupBy(changes, ({ path }) => path)].map(([path, ofFile]) => {
      const present = readIfFile(path)
      let contents = present
      let mode: number | undefined
      for (const change of ofFile.toReversed()) {
        if (digest(contents) !== change.left) break
        contents = decode(change.before)
        mode = change.mode
      }
      return { path, contents, mode, isKept: digest(contents) === digest(present) || !canHoldFile(path) }
    })
  }

  undo(since: number): void {
    for (const { path, contents, mode, isKept } of this.findUndone(since)) {
      if (isKept) continue
      if (contents === undefined) {
        rmSync(path, { force: true })
        continue
      }
      if (existsSync(path)) {
        // Before it holds again what was closed to others.
        if (mode !== undefined) chmodSync(path, mode)
        writeFileAtomicPreservingMode(path, contents)
      } else writeFileAtomic(path, contents, { mode })
    }
    this.#write(this.#read().filter(({ at }) => at < since))
  }

  #read(): Change[] {
    return z.array(Change).parse(readJsonFile(this.#storePath) ?? [])
  }

  #write(changes: readonly Change[]): void {
    if (changes.length === 0) rmSync(this.#storePath, { force: true })
    else writeJsonAtomic(this.#storePath, changes, undefined, { mode: 0o600 })
  }
}

const decode = (text: string | undefined) => (text === undefined ? undefined : Buffer.from(text, 'base64'))

const digest = (contents: Buffer | undefined) =>
  contents === undefined ? NO_FILE : createHash('sha256').update(contents).digest('hex')

/** Whether nothing but a file stands there, and none of its folders has become one. */
function canHoldFile(path: string): boolean {
  const found = lstatIfPresent(path)
  if (found) return found.isFile()
  let folder = dirname(path)
  while (!existsSync(folder)) folder = dirname(folder)
  return statSync(folder).isDirectory()
}

function readIfFile(path: string): Buffer | undefined {
  return lstatIfPresent(path)?.isFile() ? readFileSync(path) : undefined
}
