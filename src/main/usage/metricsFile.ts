import { readFileSync } from 'node:fs'
import { isRecord, parseJson } from '@loomdesk/engine-shared'
import { hasErrorCode, readJsonFile, withFileLock, writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { MetricBucket } from '@loomdesk/ipc/areas/metrics'
import { sumTokenUsage } from '../../shared/tokenUsage.ts'
import type { ServiceBase } from '../service/index.ts'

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

  read(): StoredBucket[] {
    const file = this.#parse()
    return 'days' in file ? Object.values(file.days).map(fromLegacyDay) : Object.values(file.buckets)
  }

  async add(turn: StoredBucket): Promise<void> {
    await withFileLock(this.#path, () => {
      const changed = addToLine(this.#readText(), turn)
      if (changed === undefined) this.#write([...this.#readToChange(), turn])
      else writeFileAtomic(this.#path, changed)
    })
  }

  async removeBefore(oldestDate: string): Promise<void> {
    const isKept = ({ date }: StoredBucket) => date >= oldestDate
    if (this.read().every(isKept)) return
    await withFileLock(this.#path, () => this.#write(this.#readToChange().filter(isKept)))
  }

  #readToChange(): StoredBucket[] {
    const file = this.#parse()
    if ('days' in file) {
      const message = 'metrics.json migrated from legacy (undimensioned) format to v2 (date x provider x model)'
      this.#log.info({ dayCount: Object.keys(file.days).length }, message)
    }
    return this.read()
  }

  #parse(): CurrentFile | LegacyFile {
    return readJsonFile<CurrentFile | LegacyFile>(this.#path, {
      fallback: { version: 2, buckets: {} },
      validate: isMetricsFile,
      onCorrupt: (corruption) => {
        const isJson = !(corruption.error instanceof SyntaxError)
        const message = isJson
          ? 'metrics.json has an unexpected shape; preserved file and starting fresh'
          : 'metrics.json unreadable; preserved corrupt file and starting fresh'
        this.#log.warn(corruption, message)
      },
    })
  }

  #readText(): string {
    try {
      return readFileSync(this.#path, 'utf8')
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return ''
      throw error
    }
  }

  #write(buckets: readonly StoredBucket[]): void {
    const lines = [...Map.groupBy(buckets, keyOf).values()].map((group) => formatLine(merge(group)))
    writeFileAtomic(this.#path, HEAD + lines.join(',') + TAIL)
  }
}

/** The file's text with one more turn, or nothing when it is not laid out in lines. */
function addToLine(text: string, turn: StoredBucket): string | undefined {
  if (!text.startsWith(`${HEAD}\n"`) || !text.endsWith(TAIL)) return undefined
  const lineStart = formatLineStart(turn)
  // The days follow one another, so today's turns are at the end.
  const start = text.lastIndexOf(lineStart)
  if (start === -1) return `${text.slice(0, -TAIL.length)},${formatLine(turn)}${TAIL}`
  const nextLine = text.indexOf('\n', start + 1)
  const end = text[nextLine - 1] === ',' ? nextLine - 1 : nextLine
  const bucket = parseJson(text.slice(start + lineStart.length, end)) as StoredBucket | undefined
  return bucket && text.slice(0, start) + formatLine(merge([bucket, turn])) + text.slice(end)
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

function fromLegacyDay({ date, tokensIn, tokensOut, turns }: LegacyFile['days'][string]): StoredBucket {
  const dimensions = { provider: UNKNOWN_DIMENSION, model: UNKNOWN_DIMENSION }
  return { date, ...dimensions, tokensIn, tokensOut, cacheReadTokens: 0, cacheWriteTokens: 0, turns }
}

function isMetricsFile(value: unknown): value is CurrentFile | LegacyFile {
  if (!isRecord(value)) return false
  return value.version === undefined ? isRecord(value.days) : value.version === 2 && isRecord(value.buckets)
}
