import { constants, type Stats } from 'node:fs'
import { type FileHandle, open, stat } from 'node:fs/promises'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { Reading, ReadMonitor } from './monitorSources.ts'
import { KNOWN_CHARS, readOn } from './readOn.ts'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

/** The same place in the text and in the file. */
interface Place {
  cursor: number
  bytes: number
}

interface KnownFile {
  state: string
  reading: Reading
  /** Where that reading begins and ends. The next one begins at either. */
  places: readonly Place[]
}

/** Reads files at rest once, and of those that grow what is new. */
export class MonitorFileReader {
  readonly #files = new Map<string, KnownFile>()

  /** `findPath` says which file the path leads to, or refuses it. Answers nothing for a file that became shorter. */
  async read(
    monitor: ReadMonitor,
    path: string,
    findPath: () => string,
    signal: AbortSignal,
  ): Promise<Reading | undefined> {
    const { monitorId, cursor } = monitor
    const state = describeState(await stat(path).catch(refuseMissing), cursor)
    const known = this.#files.get(monitorId)
    if (known?.state === state) return known.reading

    const file = await openRegularFile(findPath())
    try {
      const place = known?.places.find((one) => one.cursor === cursor)
      const found = (place && (await readBehind(file, monitor, place))) ?? (await readWhole(file, monitor, signal))
      if (found) this.#files.set(monitorId, { state, ...found })
      return found?.reading
    } finally {
      await file.close()
    }
  }

  release(monitorId: string): void {
    this.#files.delete(monitorId)
  }
}

export function describeState({ dev, ino, size, mtimeMs }: Stats, cursor: number): string {
  return [dev, ino, size, mtimeMs, cursor].join(':')
}

/** Answers nothing for a file that has changed before that place. */
async function readBehind(file: FileHandle, monitor: ReadMonitor, place: Place) {
  // UTF-8 has at most three bytes for each character.
  const start = place.bytes - 3 * KNOWN_CHARS
  const { size } = await file.stat()
  if (start <= 0 || size < place.bytes) return undefined
  const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
  const before = buffer.toString('utf8', 0, place.bytes - start)
  const text = before + buffer.toString('utf8', place.bytes - start, bytesRead)
  const reading = readOn(text, monitor, place.cursor - before.length)
  return reading && { reading, places: findPlaces(reading, place) }
}

async function readWhole(file: FileHandle, monitor: ReadMonitor, signal: AbortSignal) {
  const text = await file.readFile({ encoding: 'utf8', signal })
  const reading = readOn(text, monitor)
  if (!reading) return undefined
  const cursor = reading.cursor - reading.text.length
  return { reading, places: findPlaces(reading, { cursor, bytes: Buffer.byteLength(text.slice(0, cursor)) }) }
}

function findPlaces({ text, cursor }: Reading, begin: Place): Place[] {
  return [begin, { cursor, bytes: begin.bytes + Buffer.byteLength(text) }]
}

async function openRegularFile(path: string): Promise<FileHandle> {
  // A pipe would keep a thread waiting for somebody who writes.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)).catch(refuseMissing)
  if ((await file.stat()).isFile()) return file
  await file.close()
  throw new Error(`"${path}" is not a file.`)
}

function refuseMissing(error: unknown): never {
  if (!hasErrorCode(error, 'ENOENT')) throw error
  throw new SourceUnavailableError('The file does not exist.', { cause: error })
}
