import { existsSync, statSync } from 'node:fs'
import { isDbReadable, setDamagedDbAside } from './damagedDb.ts'
import { copyDb } from './dbCopy.ts'

/** A database that is damaged while it is open loses the changes since its last copy. */
const COPY_MS = 5 * 60 * 1000

interface Repair {
  /** Where the damaged database is kept. */
  preservedPath: string
  /** The time of the copy that has taken its place, if there was one. */
  restoredFrom: string | null
}

interface Log {
  error(context: object, message: string): void
}

/** Keeps a copy beside a database, and puts it in the place of a damaged one. */
export class LastGoodCopy {
  /** Set when the constructor has found the database damaged and moved it aside. So open the database afterwards. */
  readonly repair: Repair | undefined
  readonly #file: string
  readonly #copy: string
  readonly #log: Log
  #timer: NodeJS.Timeout | undefined
  #copying = Promise.resolve()

  constructor(file: string, log: Log) {
    this.#file = file
    this.#copy = `${file}.backup`
    this.#log = log
    this.repair = this.#repair()
    if (this.repair) log.error({ file, ...this.repair }, 'A database was damaged')
  }

  /** Resolves with the first copy, and goes on until it is closed. */
  start(): Promise<void> {
    this.#timer = setInterval(() => void this.#copyOnce(), COPY_MS).unref()
    return this.#copyOnce()
  }

  /** Stops the timer and copies the last changes. Close the database before. */
  async close(): Promise<void> {
    clearInterval(this.#timer)
    await this.#copying
    if (this.#timer) await this.#copyOnce()
  }

  #repair(): Repair | undefined {
    if (!existsSync(this.#file) || isDbReadable(this.#file)) return undefined
    // Only its creation was cut short.
    if (statSync(this.#file).size === 0 && !existsSync(this.#copy)) return undefined
    const error = new Error(`${this.#file} is damaged and cannot be moved.`)
    const preservedPath = setDamagedDbAside(this.#file, error, this.#copy)
    if (preservedPath === undefined) return undefined
    return { preservedPath, restoredFrom: existsSync(this.#file) ? statSync(this.#copy).mtime.toISOString() : null }
  }

  #copyOnce(): Promise<void> {
    this.#copying = copyDb(this.#file, this.#copy).catch((error: unknown) => {
      this.#log.error({ err: error, file: this.#file }, 'A database could not be copied')
    })
    return this.#copying
  }
}
