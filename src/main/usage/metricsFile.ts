import { readFileSync } from 'node:fs'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { hasErrorCode, readJsonFile, withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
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

interface CurrentFile {
  version: 2
  buckets: Record<string, StoredBucket>
}

const HEAD = '{"version":2,"buckets":{'
const TAIL = '\n}}\n'
const COMMA = 0x2c

/**
 * What all turns took, in `metrics.json`. Each bucket has a line of its own, so that a turn changes one line and years of others
 * are not parsed for it.
 */
export class MetricsFile {
  readonly #path: string
  readonly #log: ServiceBase['log']

  constructor(path: string, log: ServiceBase['log']) {
    this.#path = path
    this.#log = log
  }

  /** What there is since a day. Whatever is older is removed for good. */
  async readSince(oldestDate = ''): Promise<StoredBucket[]> {
    const isKept = ({ date }: StoredBucket) => date >= oldestDate
    const buckets = listBuckets(this.#parse())
    if (buckets.every(isKept)) return buckets
    await withFileLock(this.#path, () => this.#write(this.#readToChange().filter(isKept)))
    return buckets.filter(isKept)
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
      fallback: { version: 2, buckets: {} },
      validate: isMetricsFile,
      onCorrupt: warnOfCorruption(this.#log, 'metrics.json'),
    })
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
    const lines = [...Map.groupBy(buckets, keyOf).values()].map((group) => formatLine(merge(group)))
    writeFileAtomic(this.#path, HEAD + lines.join(',') + TAIL)
  }
}

/**
 * The file with one more turn, or nothing when it is not laid out in lines. It stays in bytes, since most of the time would go
 * into reading years of text.
 */
function addToLine(file: Buffer, turn: StoredBucket): Buffer | undefined {
  const firstLine = `${HEAD}\n"`
  const tail = file.length - TAIL.length
  if (file.toString('utf8', 0, firstLine.length) !== firstLine || file.toString('utf8', tail) !== TAIL) return undefined
  const lineStart = formatLineStart(turn)
  // The days follow one another, so today's turns are at the end.
  const start = file.lastIndexOf(lineStart)
  if (start === -1) return splice(file, tail, tail, `,${formatLine(turn)}`)
  const nextLine = file.indexOf('\n', start + 1)
  const end = file[nextLine - 1] === COMMA ? nextLine - 1 : nextLine
  const bucket = parseJson(file.toString('utf8', start + Buffer.byteLength(lineStart), end))
  return isRecord(bucket)
    ? splice(file, start, end, formatLine(merge([bucket as unknown as StoredBucket, turn])))
    : undefined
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
  return value.version === undefined ? isRecord(value.days) : value.version === 2 && isRecord(value.buckets)
}
