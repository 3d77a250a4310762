import {
  closeSync,
  fstatSync,
  ftruncateSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { findTextEnd, findTextStart } from '@loomdesk/engine-shared'
import { hasErrorCode } from '@loomdesk/engine-shared/storage'
import type { BackgroundJobLog } from '@loomdesk/engine-shared'

/** A log consists of two such pieces at most. */
const PIECE_BYTES = 8 * 1024 * 1024

/**
 * Writes the output of a job. Only its newest part is kept, since a program can fill a disk within minutes. The older one of
 * two pieces is named by where it begins in all of the output.
 */
export class JobLogWriter {
  readonly #path: string
  readonly #pieceBytes: number
  #fd: number
  #start = 0
  #size = 0

  constructor(path: string, pieceBytes = PIECE_BYTES) {
    this.#path = path
    this.#pieceBytes = pieceBytes
    this.#fd = openSync(path, 'a', 0o600)
    this.#size = fstatSync(this.#fd).size
    const older = findOlderPiece(path)
    if (older) this.#start = older.start + statSync(older.path).size
  }

  /** How long all of the output is, with what is no longer kept. */
  get end(): number {
    return this.#start + this.#size
  }

  /** Goes on at a later offset, where the output in between is lost. */
  skipTo(offset: number): void {
    const older = findOlderPiece(this.#path)
    if (older) rmSync(older.path, { force: true })
    ftruncateSync(this.#fd)
    writeFileSync(`${this.#path}.${offset}`, '', { mode: 0o600 })
    this.#start = offset
    this.#size = 0
  }

  close(): void {
    closeSync(this.#fd)
  }

  /** What the disk does not take is lost. The job itself goes on. */
  append(output: string | Buffer): void {
    const bytes = typeof output === 'string' ? Buffer.from(output) : output
    try {
      for (let written = 0; written < bytes.length;) {
        const count = writeSync(this.#fd, bytes, written)
        written += count
        this.#size += count
      }
      if (this.#size >= this.#pieceBytes) this.#beginPiece()
    } catch {
      // The disk may be full, and the job may be what makes room.
    }
  }

  #beginPiece(): void {
    const older = findOlderPiece(this.#path)
    const start = this.#start
    renameSync(this.#path, `${this.#path}.${start}`)
    const next = openSync(this.#path, 'a', 0o600)
    closeSync(this.#fd)
    this.#fd = next
    this.#start += this.#size
    this.#size = 0
    if (older && older.start !== start) rmSync(older.path, { force: true })
  }
}

export interface LogRange {
  /** Counts from the first byte that the job has written, also when that is no longer kept; a negative one from the end. */
  offset: number
  /** In bytes. */
  limit: number
  /** Nothing more will be written. */
  isComplete: boolean
}

/** Reads whole lines where there are any: a secret that a cut leaves half would not be recognised. */
export function readJobLog(path: string, { offset, limit, isComplete }: LogRange): BackgroundJobLog {
  const pieces = openPieces(path)
  try {
    const first = pieces[0]?.start ?? 0
    const last = pieces.at(-1)
    const end = last ? last.start + last.size : 0
    const from = Math.min(Math.max(offset < 0 ? end + offset : offset, first), end)
    const bytes = readRange(pieces, from, Math.min(end, from + limit))
    const isWithinLine = from > 0 && from !== offset
    const begin = isWithinLine ? findTextStart(bytes) : 0
    const textEnd = isComplete && from + bytes.length === end ? bytes.length : findTextEnd(bytes, begin)
    return { text: bytes.toString('utf8', begin, textEnd), offset: from + begin, nextOffset: from + textEnd }
  } finally {
    for (const { fd } of pieces) closeSync(fd)
  }
}

interface LogPiece {
  fd: number
  start: number
  size: number
}

function openPieces(path: string): LogPiece[] {
  for (;;) {
    const older = findOlderPiece(path)
    const pieces: LogPiece[] = []
    try {
      if (older) pieces.push(openPiece(older.path, older.start))
      pieces.push(
        openPiece(
          path,
          pieces.reduce((start, piece) => start + piece.size, older?.start ?? 0),
        ),
      )
      // The writer may have begun a new piece meanwhile.
      if (findOlderPiece(path)?.start === older?.start) return pieces
    } catch (error) {
      if (!hasErrorCode(error, 'ENOENT') || findOlderPiece(path)?.start === older?.start) {
        for (const { fd } of pieces) closeSync(fd)
        throw error
      }
    }
    for (const { fd } of pieces) closeSync(fd)
  }
}

function openPiece(path: string, start: number): LogPiece {
  const fd = openSync(path, 'r')
  return { fd, start, size: fstatSync(fd).size }
}

interface OlderPiece {
  path: string
  /** Where it begins in all of the output. */
  start: number
}

/** The newest of the older pieces. There are two for the moment before the writer removes one. */
function findOlderPiece(path: string): OlderPiece | undefined {
  return listOlderPieces(path).toSorted((a, b) => b.start - a.start)[0]
}

export function listOlderPieces(path: string): OlderPiece[] {
  const prefix = `${basename(path)}.`
  return readdirSync(dirname(path))
    .filter((name) => name.startsWith(prefix) && /^\d+$/.test(name.slice(prefix.length)))
    .map((name) => ({ path: join(dirname(path), name), start: Number(name.slice(prefix.length)) }))
}

function readRange(pieces: readonly LogPiece[], from: number, to: number): Buffer {
  const parts = pieces.map(({ fd, start, size }) => {
    const begin = Math.max(from, start)
    const part = Buffer.alloc(Math.max(0, Math.min(to, start + size) - begin))
    return part.subarray(0, part.length === 0 ? 0 : readSync(fd, part, 0, part.length, begin - start))
  })
  return Buffer.concat(parts)
}
