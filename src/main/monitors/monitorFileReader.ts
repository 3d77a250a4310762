import { constants, type Stats } from 'node:fs'
import { type FileHandle, open, stat } from 'node:fs/promises'
import { findTextEnd } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import { digestAt, KNOWN_CHARS, type Reading, type ReadMonitor } from './readOn.ts'
import { SourceUnavailableError } from './sourceUnavailableError.ts'

/** A place in a file, counted in characters of the text and in bytes. */
interface Place {
  cursor: number
  bytes: number
}

const FILE_START: Place = { cursor: 0, bytes: 0 }

interface KnownText {
  reading: Reading
  /** Where that reading begins and ends. The next one begins at either. */
  places: readonly Place[]
}

/** How much is read at once. A log can be larger than any text. */
const PIECE_BYTES = 8 * 1024 * 1024
const SEARCHED_BYTES = 256 * 1024

/** Reads only what is new in files that grow, and nothing while they stay the same. */
export class MonitorFileReader {
  readonly #files = new Map<string, KnownText & { state: string }>()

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
      const found = (place && (await readBehind(file, monitor, place))) ?? (await readAnew(file, monitor, signal))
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
async function readBehind(file: FileHandle, { digest }: ReadMonitor, place: Place): Promise<KnownText | undefined> {
  // UTF-8 has at most three bytes for each character.
  const start = Math.max(0, place.bytes - 3 * KNOWN_CHARS)
  const bytes = await readBytes(file, start, place.bytes - start + PIECE_BYTES)
  const begin = place.bytes - start
  if (bytes.length < begin) return undefined
  const before = bytes.toString('utf8', 0, begin)
  if (digest !== undefined && digest !== digestAt(before, before.length)) return undefined

  const end = findTextEnd(bytes, begin)
  const text = bytes.toString('utf8', begin, end)
  const cursor = place.cursor + text.length
  const known = before + text.slice(-KNOWN_CHARS)
  return {
    reading: { text, cursor, digest: digestAt(known, known.length) },
    places: [place, { cursor, bytes: start + end }],
  }
}

/**
 * Reads on for a monitor whose place in the file has to be found first. A file that has changed before the place is new
 * as a whole.
 */
async function readAnew(file: FileHandle, monitor: ReadMonitor, signal: AbortSignal): Promise<KnownText | undefined> {
  const place = await findPlace(file, monitor.cursor, signal)
  if (!place) return undefined
  return (await readBehind(file, monitor, place)) ?? readBehind(file, { ...monitor, digest: undefined }, FILE_START)
}

/** Answers nothing for a file that ends before. */
async function findPlace(file: FileHandle, cursor: number, signal: AbortSignal): Promise<Place | undefined> {
  let place = FILE_START
  while (place.cursor < cursor) {
    signal.throwIfAborted()
    const bytes = await readBytes(file, place.bytes, SEARCHED_BYTES)
    const end = findTextEnd(bytes, 0)
    if (end === 0) return undefined
    const { length } = bytes.toString('utf8', 0, end)
    const isWithin = place.cursor + length > cursor
    place = isWithin
      ? { cursor, bytes: place.bytes + countBytes(bytes, cursor - place.cursor) }
      : { cursor: place.cursor + length, bytes: place.bytes + end }
  }
  return place
}

/** How many bytes stand for so many characters. Those that are no text are read as other ones, so the text does not tell. */
function countBytes(bytes: Buffer, chars: number): number {
  let [fewest, most] = [0, bytes.length]
  while (fewest < most) {
    const middle = Math.ceil((fewest + most) / 2)
    if (bytes.toString('utf8', 0, middle).length <= chars) fewest = middle
    else most = middle - 1
  }
  return fewest
}

async function readBytes(file: FileHandle, start: number, length: number): Promise<Buffer> {
  const { size } = await file.stat()
  const buffer = Buffer.alloc(Math.max(0, Math.min(length, size - start)))
  const { bytesRead } = await file.read(buffer, 0, buffer.length, start)
  return buffer.subarray(0, bytesRead)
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
