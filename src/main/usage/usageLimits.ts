import { join } from 'node:path'
import { isRecord, LONGEST_RATE_LIMIT_MS, type RateLimitSnapshot } from '@loomdesk/engine-shared'
import { readJsonFile, writeJsonAtomic } from '@loomdesk/engine-shared/storage'
import type { LimitEntry } from '@loomdesk/ipc/areas/usage'
import type { ServiceBase } from '../service/index.ts'
import { warnOfCorruption } from './warnOfCorruption.ts'

/** Answers can follow one another quickly, and each brings new limits. */
const SAVE_DELAY_MS = 1_000

/** Whose limits are asked for. */
interface Account {
  /** The provider record. */
  id: string
  /** The service behind it, unless the record is gone. */
  serviceId: string | undefined
}

/** The limits of all accounts as they were last heard of, also after a restart. They are in `usage-limits.json`. */
export class UsageLimits {
  readonly #path: string
  readonly #log: ServiceBase['log']
  #entries: Map<string, LimitEntry> | undefined
  #saving: NodeJS.Timeout | undefined

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#path = join(dataDir, 'usage-limits.json')
    this.#log = log
  }

  /** Takes what an answer's headers say. It is called while people wait for the answer. */
  capture({ providerId: provider, accountId: account, capturedAt, windows }: RateLimitSnapshot): void {
    this.#store({ scope: 'engine', provider, account, capturedAt, windows, planQuota: false })
  }

  publishAccountLimits(entry: Omit<LimitEntry, 'scope' | 'account'>): void {
    this.#store({ ...entry, scope: 'account' })
  }

  /** What is still in force. The limits of one account never stand for those of another. */
  limitsFor({ id, serviceId }: Account, now: number): LimitEntry | undefined {
    const find = (source: Source) => liveWindows(this.#read().get(keyOf(source)), now)
    const own = find({ scope: 'account', provider: id })
    if (own || serviceId === undefined) return own
    const engine = { scope: 'engine', provider: serviceId } as const
    return find({ ...engine, account: id }) ?? find(engine)
  }

  dispose(): void {
    if (this.#saving) this.#save()
  }

  #store(entry: LimitEntry): void {
    this.#read().set(keyOf(entry), entry)
    this.#saving ??= setTimeout(() => this.#save(), SAVE_DELAY_MS).unref()
  }

  #save(): void {
    clearTimeout(this.#saving)
    this.#saving = undefined
    try {
      writeJsonAtomic(this.#path, { version: 2, providers: Object.fromEntries(this.#read()) })
    } catch (error) {
      this.#log.warn({ err: error }, 'failed to persist usage-limits.json')
    }
  }

  #read(): Map<string, LimitEntry> {
    if (this.#entries) return this.#entries
    const { providers } = readJsonFile<LimitsFile>(this.#path, {
      fallback: { providers: {} },
      validate: isLimitsFile,
      onCorrupt: warnOfCorruption(this.#log, 'usage-limits.json'),
    })
    this.#entries = new Map(Object.values(providers).map((entry) => [keyOf(entry), entry]))
    return this.#entries
  }
}

type Source = Pick<LimitEntry, 'scope' | 'provider' | 'account'>

interface LimitsFile {
  providers: Record<string, LimitEntry>
}

function isLimitsFile(value: unknown): value is LimitsFile {
  return (
    isRecord(value) &&
    isRecord(value.providers) &&
    Object.values(value.providers).every(
      (entry) => isRecord(entry) && ['account', 'engine'].includes(String(entry.scope)),
    )
  )
}

function keyOf({ scope, provider, account }: Source): string {
  return JSON.stringify([scope, provider, account])
}

/**
 * The entry without the windows that have been reset since, or nothing when that leaves it empty. An end in thousands of
 * years was once read from headers that count in milliseconds.
 */
function liveWindows(entry: LimitEntry | undefined, now: number): LimitEntry | undefined {
  if (!entry) return undefined
  const windows = entry.windows.filter(({ resetsAt }) => {
    const left = resetsAt === undefined ? 1 : Date.parse(resetsAt) - now
    return left > 0 && left < LONGEST_RATE_LIMIT_MS
  })
  return windows.length > 0 || entry.balance ? { ...entry, windows } : undefined
}
