import { closeSync, fstatSync, readFileSync, readSync } from 'node:fs'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import {
  hasErrorCode,
  openIfPresent,
  readJsonFile,
  refuseNewerFile,
  withFileLock,
  writeFileAtomic,
} from '@loomdesk/engine-shared/storage'
import type { MetricBucket } from '@loomdesk/ipc/areas/metrics'
import { sumTokenUsage } from '../../shared/tokenUsage.ts'
import type { ServiceBase } from '../service/index.ts'
import { warnOfCorruption } from './warnOfCorruption.ts'

export const UNKNOWN_DIMENSION = 'unknown'

export type StoredBucket = Omit<MetricBucket, 'costApplies'>

/** Before there were services and models in it. */
interface LegacyFile {
  days: Record<string, Pick<StoredBucket, 'date' | 'tokensIn' | 'tokensOut' | 'turns'>>
}

const VERSION = 2

interface CurrentFile {
  version: typeof VERSION
  buckets: Record<string, StoredBucket>
}

const HEAD = `{"version":${VERSION},"buckets":{`
const TAIL = '\n}}\n'
const COMMA = 0x2c

/** The beginning of a bucket's line, before the day. */
const LINE_START = '\n"[\\"'
const DATE_LENGTH = '2026-08-28'.length

/** How much is read at first, which holds a month of somebody who works with several models every day. */
const LATEST_BYTES = 64 * 1024

/**
 * What all turns took, in `metrics.json`. Each bucket has a line of its own, and the days follow one another, so that a turn
 * changes one line and years of others are not parsed for it, nor read for the latest ones.
 */
export class MetricsFile {
  readonly #path: string
  readonly #log: ServiceBase['log']

  constructor(path: string, log: ServiceBase['log']) {
    this.#path = path
    this.#log = log
  }

  /** Reads what there is since a day. Older buckets are removed for good. */
  async readSince(oldestDate = ''): Promise<StoredBucket[]> {
    const isKept = ({ date }: StoredBucket) => date >= oldestDate
    const buckets = listBuckets(this.#parse())
    if (buckets.every(isKept)) return buckets
    await withFileLock(this.#path, () => this.#write(this.#readToChange().filter(isKept)))
    return buckets.filter(isKept)
  }

  /** Reads the buckets since `firstDate` without those before it, for callers that ask often. */
  async readLatest(firstDate: string, oldestDate = ''): Promise<StoredBucket[]> {
    const buckets = this.#readEnd(firstDate, oldestDate) ?? (await this.readSince(oldestDate))
    return buckets.filter(({ date }) => date >= firstDate)
  }

  async add(turn: StoredBucket): Promise<void> {
    await withFileLock(this.#path, () => {
      const changed = addToLine(this.#readBytes(), turn)
      if (changed === undefined) this.#write([...this.#readToChange(), turn])
      else writeFileAtomic(this.#path, changed)
    })
  }

  #readToChange(): StoredBucket[] {
    const file = this.#parse()
    if ('days' in file) {
      const message = 'metrics.json migrated from legacy (undimensioned) format to v2 (date x provider x model)'
      this.#log.info({ dayCount: Object.keys(file.days).length }, message)
    }
    return listBuckets(file)
  }

  #parse(): CurrentFile | LegacyFile {
    return readJsonFile<CurrentFile | LegacyFile>(this.#path, {
      fallback: { version: VERSION, buckets: {} },
      validate: (value): value is CurrentFile | LegacyFile => {
        refuseNewerFile(this.#path, value, VERSION)
        return isMetricsFile(value)
      },
      onCorrupt: warnOfCorruption(this.#log, 'metrics.json'),
    })
  }

  /**
   * Reads back from the end until there is an earlier day. Answers nothing when that is not enough: the file is not laid out in
   * lines, it is damaged there, or it has days to remove.
   */
  #readEnd(firstDate: string, oldestDate: string): StoredBucket[] | undefined {
    const file = openIfPresent(this.#path)
    if (file === undefined) return undefined
    try {
      const { size } = fstatSync(file)
      const start = readText(file, 0, HEAD.length + LINE_START.length + DATE_LENGTH)
      if (!start.startsWith(HEAD + LINE_START) || readDate(start, HEAD.length) < oldestDate) return undefined
      for (let length = LATEST_BYTES; ; length *= 2) {
        const text = readText(file, Math.max(0, size - length), size)
        if (!text.endsWith(TAIL)) return undefined
        const firstLine = text.indexOf(LINE_START)
        if (length < size && (firstLine === -1 || readDate(text, firstLine) >= firstDate)) continue
        const buckets = parseJson(`{${text.slice(firstLine, -TAIL.length)}}`)
        return isRecord(buckets) ? (Object.values(buckets) as StoredBucket[]) : undefined
      }
    } finally {
      closeSync(file)
    }
  }

  #readBytes(): Buffer {
    try {
      return readFileSync(this.#path)
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return Buffer.alloc(0)
      throw error
    }
  }

  #write(buckets: readonly StoredBucket[]): void {
    const groups = [...Map.groupBy(buckets, keyOf).values()].map(merge)
    const lines = groups.toSorted((a, b) => compareTexts(a.date, b.date)).map(formatLine)
    writeFileAtomic(this.#path, HEAD + lines.join(',') + TAIL)
  }
}

/**
 * The file with one more turn, or nothing when it is not laid out in lines. It stays in bytes, since most of the time would go
 * into reading years of text.
 */
function addToLine(file: Buffer, turn: StoredBucket): Buffer | undefined {
  const firstLine = HEAD + LINE_START
  const tail = file.length - TAIL.length
  if (file.toString('utf8', 0, firstLine.length) !== firstLine || file.toString('utf8', tail) !== TAIL) return undefined
  const lineStart = formatLineStart(turn)
  // The days follow one another, so today's turns are at the end.
  const start = file.lastIndexOf(lineStart)
  if (start === -1) {
    // A clock that was set back would put the days out of order.
    const isLatest = readDate(file.toString('utf8', file.lastIndexOf(LINE_START), tail), 0) <= turn.date
    return isLatest ? splice(file, tail, tail, `,${formatLine(turn)}`) : undefined
  }
  const nextLine = file.indexOf('\n', start + 1)
  const end = file[nextLine - 1] === COMMA ? nextLine - 1 : nextLine
  const bucket = parseJson(file.toString('utf8', start + Buffer.byteLength(lineStart), end))
  return isRecord(bucket)
    ? splice(file, start, end, formatLine(merge([bucket as unknown as StoredBucket, turn])))
    : undefined
}

function readDate(text: string, lineStart: number): string {
  const start = lineStart + LINE_START.length
  return text.slice(start, start + DATE_LENGTH)
}

function readText(file: number, from: number, to: number): string {
  const bytes = Buffer.alloc(to - from)
  return bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, from))
}

export function compareTexts(a = '', b = ''): number {
  return a === b ? 0 : a < b ? -1 : 1
}

function splice(file: Buffer, start: number, end: number, text: string): Buffer {
  return Buffer.concat([file.subarray(0, start), Buffer.from(text), file.subarray(end)])
}

function formatLine(bucket: StoredBucket): string {
  return formatLineStart(bucket) + JSON.stringify(bucket)
}

function formatLineStart(bucket: StoredBucket): string {
  return `\n${JSON.stringify(keyOf(bucket))}:`
}

function keyOf({ date, provider, model, account }: StoredBucket): string {
  return JSON.stringify([date, provider, model, account])
}

function merge(buckets: readonly StoredBucket[]): StoredBucket {
  return { ...(buckets[0] as StoredBucket), ...sumTokenUsage(buckets) }
}

function listBuckets(file: CurrentFile | LegacyFile): StoredBucket[] {
  return 'days' in file ? Object.values(file.days).map(fromLegacyDay) : Object.values(file.buckets)
}

function fromLegacyDay({ date, tokensIn, tokensOut, turns }: LegacyFile['days'][string]): StoredBucket {
  const dimensions = { provider: UNKNOWN_DIMENSION, model: UNKNOWN_DIMENSION }
  return { date, ...dimensions, tokensIn, tokensOut, cacheReadTokens: 0, cacheWriteTokens: 0, turns }
}

function isMetricsFile(value: unknown): value is CurrentFile | LegacyFile {
  if (!isRecord(value)) return false
  return value.version === undefined ? isRecord(value.days) : value.version === VERSION && isRecord(value.buckets)
}
