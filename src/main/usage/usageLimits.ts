import { join } from 'node:path'
import { isRecord, LONGEST_RATE_LIMIT_MS, type RateLimitSnapshot } from '@loomdesk/engine-shared'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import type { LimitEntry } from '@loomdesk/ipc/areas/usage'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { warnOfCorruption } from './warnOfCorruption.ts'

/** Answers can follow one another quickly, and each brings new limits. */
const SAVE_DELAY_MS = 1_000

const LimitsFile = z.looseObject({
  providers: z.record(
    z.string(),
    z.custom<LimitEntry>((entry) => isRecord(entry) && ['account', 'engine'].includes(String(entry.scope))),
  ),
})

/** The account whose limits are asked for. */
interface Account {
  /** The provider record. */
  id: string
  /** The service behind it, unless the record is gone. */
  serviceId: string | undefined
}

/** The limits of all accounts as they were last heard of, also after a restart. They are in `usage-limits.json`. */
export class UsageLimits {
  readonly #file: StoredFile<z.infer<typeof LimitsFile>>
  readonly #log: ServiceBase['log']
  /** What this process has heard since it last saved. */
  readonly #heard = new Map<string, LimitEntry>()
  #saving: NodeJS.Timeout | undefined

  constructor({ dataDir, log }: Pick<ServiceBase, 'dataDir' | 'log'>) {
    this.#file = new StoredFile(join(dataDir, 'usage-limits.json'), {
      schema: LimitsFile,
      empty: { version: 2, providers: {} },
      onDamage: warnOfCorruption(log, 'usage-limits.json'),
    })
    this.#log = log
  }

  /** Takes what an answer's headers say. It is called while people wait for the answer. */
  capture({ providerId: provider, accountId: account, capturedAt, windows }: RateLimitSnapshot): void {
    this.#store({ scope: 'engine', provider, account, capturedAt, windows, planQuota: false })
  }

  publishAccountLimits(entry: Omit<LimitEntry, 'scope' | 'account'>): void {
    this.#store({ ...entry, scope: 'account' })
  }

  /** Answers the limits that are still in force. Those of one account never stand for another's. */
  limitsFor({ id, serviceId }: Account, now: number): LimitEntry | undefined {
    const entries = this.#read()
    const find = (source: Source) => liveWindows(entries.get(keyOf(source)), now)
    const own = find({ scope: 'account', provider: id })
    if (own || serviceId === undefined) return own
    const engine = { scope: 'engine', provider: serviceId } as const
    return find({ ...engine, account: id }) ?? find(engine)
  }

  dispose(): void {
    if (this.#saving) this.#save()
  }

  #store(entry: LimitEntry): void {
    this.#heard.set(keyOf(entry), entry)
    this.#saving ??= setTimeout(() => this.#save(), SAVE_DELAY_MS).unref()
  }

  #save(): void {
    clearTimeout(this.#saving)
    this.#saving = undefined
    try {
      this.#file.changeSync((file) => ({ ...file, providers: Object.fromEntries(this.#withHeard(file.providers)) }))
      this.#heard.clear()
    } catch (error) {
      this.#log.warn({ err: error }, 'failed to persist usage-limits.json')
    }
  }

  #read(): Map<string, LimitEntry> {
    try {
      return this.#withHeard(this.#file.read().providers)
    } catch (error) {
      this.#log.warn({ err: error }, 'failed to read usage-limits.json')
      return this.#heard
    }
  }

  #withHeard(stored: Readonly<Record<string, LimitEntry>>): Map<string, LimitEntry> {
    return new Map([...Object.values(stored).map((entry) => [keyOf(entry), entry] as const), ...this.#heard])
  }
}

type Source = Pick<LimitEntry, 'scope' | 'provider' | 'account'>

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
