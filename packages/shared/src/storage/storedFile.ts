import type { z } from 'zod'
import { isRecord } from '../json/index.ts'
import { CorruptFileError, readJsonInPlace, readJsonPreservingCorrupt } from './corruptFile.ts'
import { withFileLock, withFileLockSync } from './fileLock.ts'
import { type JsonCorruption, writeFileAtomic } from './jsonFile.ts'

/** A newer version has written the file. It stays as it is, since this one would lose what it doesn't understand. */
export class NewerFileError extends Error {
  override readonly name = 'NewerFileError'
  readonly filePath: string

  constructor(filePath: string) {
    super(`${filePath} was written by a newer LoomDesk, and stays as it is. Update this copy before you go on.`)
    this.filePath = filePath
  }
}

/** Call it before you look at the shape, of which a newer version may have changed anything. No `version` stands for 1. */
export function refuseNewerFile(path: string, stored: unknown, newest = 1): void {
  if (versionOf(stored) > newest) throw new NewerFileError(path)
}

function versionOf(stored: unknown): number {
  return isRecord(stored) && Number.isInteger(stored.version) ? Number(stored.version) : 1
}

export interface FileDamage extends JsonCorruption {
  /** Nothing is known of what the file held. */
  startsAnew: boolean
}

interface StoredFileOptions<T> {
  /** A change writes what it answers: with `z.looseObject`, the fields that a newer version has added stay. */
  schema: z.ZodType<T>
  /** Stands for a missing file. Its `version` is the newest that can be read; a file without one has version 1. */
  empty: T
  /** Permission bits: 0o600 for what others on this machine may not read. */
  mode?: number
  /**
   * A missing file goes on as it was known last, like a damaged one: editors may rename a file before they write it. Without
   * this, whoever removes the file begins anew.
   */
  survivesRemoval?: boolean
  /** Where the last sound state is kept as well, for a process that begins while the file is damaged. */
  backupPath?: string
  /** Told of a damaged file, once that is kept elsewhere. What it throws reaches the caller. */
  onDamage?(damage: FileDamage): void
}

/** What a file holds, for this version. */
interface Contents<T> {
  value: T
  skipped: SkippedEntry[]
}

/** An entry of a list that this version cannot read. */
interface SkippedEntry {
  /** Where the list is in the file. */
  list: PropertyKey[]
  index: number
  entry: unknown
}

/**
 * A small JSON file that several processes read and change.
 *
 * An entry of a list that the schema refuses is left out, and stays in the file. A file that is damaged as a whole is moved
 * aside, and goes on as this object knew it last, or else empty. One that another program is writing is not damaged.
 */
export class StoredFile<T> {
  readonly #path: string
  readonly #options: StoredFileOptions<T>
  /** As it was when it could be read last. */
  #text: string | undefined

  constructor(path: string, options: StoredFileOptions<T>) {
    this.#path = path
    this.#options = options
  }

  /** Fails for a file that cannot be opened, and for one of a newer version. */
  read(): T {
    return this.#load().value
  }

  /** Stores what `change` answers, and resolves with it. No other process can change the file meanwhile. */
  change(change: (value: T) => T | Promise<T>): Promise<T> {
    return withFileLock(this.#path, async () => {
      const { value, skipped } = this.#load(true)
      return this.#store(await change(value), skipped)
    })
  }

  /** Blocks the thread, and fails while a `change` of this file is under way in this process. */
  changeSync(change: (value: T) => T): T {
    return withFileLockSync(this.#path, () => {
      const { value, skipped } = this.#load(true)
      return this.#store(change(value), skipped)
    })
  }

  #load(isToChange = false): Contents<T> {
    const { empty, mode, survivesRemoval, onDamage } = this.#options
    let contents: Contents<T> = { value: structuredClone(empty), skipped: [] }
    const isSound = (stored: unknown) => {
      const parsed = this.#parse(stored)
      if (parsed) contents = parsed
      return parsed !== undefined
    }
    // Whoever only reads need not wait for another program as long as there is an earlier state to go by.
    const isPatient = isToChange || this.#text === undefined
    const earlier = this.#text ?? this.#readBackup()
    const reading = isPatient
      ? readJsonPreservingCorrupt(this.#path, isSound, earlier)
      : readJsonInPlace(this.#path, isSound)
    if (reading.state === 'read') {
      this.#remember(reading.text)
      return contents
    }
    if (reading.state === 'corrupt' && isPatient) {
      const { error, preservedPath } = reading
      onDamage?.({ error, preservedPath, startsAnew: earlier === undefined })
      if (preservedPath === null) throw new CorruptFileError(this.#path, null, error)
      this.#text = earlier
    }
    if (reading.state === 'missing' && !survivesRemoval) this.#text = undefined
    if (this.#text === undefined) return contents
    if (reading.state === 'missing' && isToChange) writeFileAtomic(this.#path, this.#text, { mode })
    isSound(JSON.parse(this.#text))
    return contents
  }

  #store(value: T, skipped: readonly SkippedEntry[]): T {
    const text = format(value, skipped)
    if (text !== (this.#text ?? format(this.#options.empty, []))) {
      writeFileAtomic(this.#path, text, { mode: this.#options.mode })
      this.#remember(text)
    }
    return value
  }

  #remember(text: string): void {
    if (text === this.#text) return
    this.#text = text
    const { backupPath } = this.#options
    if (backupPath === undefined || text === this.#readBackup()) return
    try {
      writeFileAtomic(backupPath, text, { mode: 0o600 })
    } catch {
      // The file itself is sound.
    }
  }

  #readBackup(): string | undefined {
    const { backupPath } = this.#options
    if (backupPath === undefined) return undefined
    try {
      const backup = readJsonInPlace(backupPath)
      return backup.state === 'read' ? backup.text : undefined
    } catch {
      // For example: it belongs to another user.
      return undefined
    }
  }

  #parse(stored: unknown): Contents<T> | undefined {
    const { schema, empty } = this.#options
    refuseNewerFile(this.#path, stored, versionOf(empty))
    const skipped: SkippedEntry[] = []
    for (let readable = stored; ;) {
      const { success, data, error } = schema.safeParse(readable)
      if (success) return { value: data, skipped }
      const refused = findEntries(error.issues)
      if (!refused) return undefined
      readable = structuredClone(readable)
      for (const { list, index } of refused) {
        const [entry] = listAt(readable, list).splice(index, 1)
        skipped.push({ list, index, entry })
      }
    }
  }
}

/** The entries of lists in which the issues lie, the last first. Nothing when one lies elsewhere. */
function findEntries(issues: readonly z.core.$ZodIssue[]): Pick<SkippedEntry, 'list' | 'index'>[] | undefined {
  const found = new Map<string, Pick<SkippedEntry, 'list' | 'index'>>()
  for (const { path } of issues) {
    // An entry is left out with all that is in it: a plan that lacks one of its tasks would be another plan.
    const depth = path.findIndex((key) => typeof key === 'number')
    if (depth === -1) return undefined
    const place = path.slice(0, depth + 1)
    found.set(JSON.stringify(place), { list: path.slice(0, depth), index: Number(path[depth]) })
  }
  return [...found.values()].toSorted((a, b) => b.index - a.index)
}

function listAt(stored: unknown, place: readonly PropertyKey[]): unknown[] {
  return place.reduce((value, key) => Reflect.get(value as object, key), stored) as unknown[]
}

function format(value: unknown, skipped: readonly SkippedEntry[]): string {
  if (skipped.length === 0) return JSON.stringify(value, null, 2)
  const stored: unknown = structuredClone(value)
  for (const { list, index, entry } of skipped.toReversed()) listAt(stored, list).splice(index, 0, entry)
  return JSON.stringify(stored, null, 2)
}
