import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import {
  CORE_TELEMETRY_EVENTS,
  type EngineLogger,
  formatError,
  isRecord,
  type TelemetryService,
} from '@loomdesk/engine-shared'
import { readJsonInPlace, writeFileAtomic } from '@loomdesk/engine-shared/storage'

export type FeatureFlagPayload =
  | null
  | string
  | number
  | boolean
  | FeatureFlagPayload[]
  | { [name: string]: FeatureFlagPayload }

interface FeatureFlagsSnapshot {
  featureFlags?: Record<string, FeatureFlagPayload>
  /** Go before the values. */
  featureFlagPayloads?: Record<string, FeatureFlagPayload>
}

interface FeatureFlagsContext {
  distinctId?: string
  clientName?: string
  userId?: string
}

export interface FeatureFlagsProvider {
  getAllFlagsAndPayloads(request: {
    /** All flags when absent. */
    flagKeys?: readonly string[]
    context: FeatureFlagsContext
  }): Promise<FeatureFlagsSnapshot>
}

interface FeatureFlagsOptions {
  provider: FeatureFlagsProvider
  telemetry?: Pick<TelemetryService, 'capture'>
  logger?: Pick<EngineLogger, 'error'>
  /** How long flags count as fresh. */
  cacheTtlMs?: number
  /** Keeps the flags for the next start. */
  cacheFilePath?: string
  /** Older flags in that file are left alone. */
  persistentCacheMaxAgeMs?: number
  context?: FeatureFlagsContext
}

interface CacheInfo {
  /** When the last poll began, in milliseconds since the epoch. 0: there was none. */
  updateTime: number
  userId: string | null
  flagsPayload?: FeatureFlagsSnapshot
}

const DEFAULT_CACHE_TTL_MS = 5 * 60_000
const DEFAULT_PERSISTENT_CACHE_MAX_AGE_MS = 7 * 24 * 60 * 60_000
const FEATURE_FLAGS_CACHE_FILE_VERSION = 1

/** The flags that the engine asks for, each with its value until it is known. It has none of its own. */
const FEATURE_FLAG_DEFAULTS: Readonly<Record<string, FeatureFlagPayload>> = {}

const EMPTY: CacheInfo = { updateTime: 0, userId: null }

/** What the engine goes by where a program brings no flags. */
export class NoOpFeatureFlagsProvider implements FeatureFlagsProvider {
  async getAllFlagsAndPayloads(): Promise<FeatureFlagsSnapshot> {
    return {}
  }
}

/** Answers the values of feature flags from memory. Whoever wants them fresh calls `poll`. */
export class FeatureFlagsService {
  readonly #options: FeatureFlagsOptions
  readonly #context: FeatureFlagsContext
  /** What was answered last for each flag, as telemetry knows it. */
  readonly #reported = new Map<string, unknown>()
  /** Each poll has an object of its own, by which a later one is noticed. */
  #cacheInfo: CacheInfo

  constructor(options: FeatureFlagsOptions) {
    this.#options = options
    this.#context = { ...options.context }
    this.#cacheInfo = this.#readPersistentCache() ?? EMPTY
  }

  /** Fetches the flags of a user, unless they are fresh or on their way. Rejects when that fails. */
  async poll(userId?: string): Promise<void> {
    const { provider, cacheTtlMs = DEFAULT_CACHE_TTL_MS, logger } = this.#options
    const user = userId || this.#context.userId || null
    const previous = this.#cacheInfo
    const isSameUser = previous.userId === user
    if (isSameUser && measureAge(previous.updateTime) < cacheTtlMs) return

    // The flags of one user are no answer for another.
    const flagsPayload = isSameUser ? previous.flagsPayload : undefined
    const current: CacheInfo = { updateTime: Date.now(), userId: user, flagsPayload }
    this.#cacheInfo = current
    const flagKeys = Object.keys(FEATURE_FLAG_DEFAULTS)
    try {
      const snapshot = await provider.getAllFlagsAndPayloads({
        ...(flagKeys.length > 0 && { flagKeys }),
        context: { ...this.#context, userId: user ?? undefined },
      })
      if (this.#cacheInfo !== current) return
      this.#cacheInfo = { ...current, flagsPayload: snapshot }
      this.#writePersistentCache()
    } catch (error) {
      if (this.#cacheInfo !== current) return
      this.#cacheInfo = isSameUser ? previous : EMPTY
      logger?.error?.('Error polling SDK feature flags', { error: formatError(error) })
      throw error
    }
  }

  /** Never fails. Answers nothing for a flag that nobody knows. */
  getFeatureFlag(flagName: string): FeatureFlagPayload | undefined {
    try {
      const { featureFlags = {}, featureFlagPayloads = {} } = this.#cacheInfo.flagsPayload ?? {}
      const flag = own(featureFlags, flagName)
      const value = own(featureFlagPayloads, flagName) ?? flag ?? own(FEATURE_FLAG_DEFAULTS, flagName)
      if (!this.#reported.has(flagName) || !isDeepStrictEqual(this.#reported.get(flagName), value)) {
        this.#reported.set(flagName, value)
        this.#options.telemetry?.capture({
          event: CORE_TELEMETRY_EVENTS.FEATURE_FLAGS.FLAG_CALLED,
          properties: { $feature_flag: flagName, $feature_flag_response: flag },
        })
      }
      return value
    } catch (error) {
      this.#options.logger?.error?.(`Error checking SDK feature flag ${flagName}`, { error: formatError(error) })
      return own(FEATURE_FLAG_DEFAULTS, flagName) ?? false
    }
  }

  #readPersistentCache(): CacheInfo | undefined {
    const { cacheFilePath, persistentCacheMaxAgeMs = DEFAULT_PERSISTENT_CACHE_MAX_AGE_MS, logger } = this.#options
    if (cacheFilePath === undefined) return undefined
    try {
      const reading = readJsonInPlace(cacheFilePath)
      if (reading.state === 'corrupt') throw reading.error
      if (reading.state === 'missing' || !isRecord(reading.value)) return undefined
      const { version, updatedAt, userId, flagsPayload } = reading.value
      const isCurrent = version === FEATURE_FLAGS_CACHE_FILE_VERSION && typeof updatedAt === 'number'
      if (!isCurrent || measureAge(updatedAt) > persistentCacheMaxAgeMs) return undefined
      // The cache belongs to another account.
      if (this.#context.userId && this.#context.userId !== userId) return undefined
      const { featureFlags, featureFlagPayloads } = isRecord(flagsPayload) ? flagsPayload : {}
      return {
        updateTime: updatedAt,
        userId: typeof userId === 'string' ? userId : null,
        flagsPayload: {
          featureFlags: readPayloadRecord(featureFlags),
          featureFlagPayloads: readPayloadRecord(featureFlagPayloads),
        },
      }
    } catch (error) {
      logger?.error?.('Error reading SDK feature flags cache', { error: formatError(error) })
      return undefined
    }
  }

  #writePersistentCache(): void {
    const { cacheFilePath, logger } = this.#options
    if (cacheFilePath === undefined) return
    const { updateTime, userId, flagsPayload } = this.#cacheInfo
    const cache = { version: FEATURE_FLAGS_CACHE_FILE_VERSION, updatedAt: updateTime, userId, flagsPayload }
    try {
      mkdirSync(dirname(cacheFilePath), { recursive: true, mode: 0o700 })
      writeFileAtomic(cacheFilePath, `${JSON.stringify(cache, null, 2)}\n`)
    } catch (error) {
      logger?.error?.('Error writing SDK feature flags cache', { error: formatError(error) })
    }
  }
}

/** What was fetched while the clock was ahead would count as fresh until then. */
function measureAge(time: number): number {
  return Math.abs(Date.now() - time)
}

/** Flags have names from outside, such as "constructor". */
function own(values: Readonly<Record<string, FeatureFlagPayload>>, name: string): FeatureFlagPayload | undefined {
  return Object.hasOwn(values, name) ? values[name] : undefined
}

/** The usable payloads of an object, or nothing where there are none. */
function readPayloadRecord(value: unknown): Record<string, FeatureFlagPayload> | undefined {
  if (!isRecord(value)) return undefined
  const usable = Object.entries(value).filter((entry): entry is [string, FeatureFlagPayload] =>
    isFeatureFlagPayload(entry[1]),
  )
  return usable.length > 0 ? Object.fromEntries(usable) : undefined
}

function isFeatureFlagPayload(value: unknown): value is FeatureFlagPayload {
  if (Array.isArray(value)) return value.every(isFeatureFlagPayload)
  if (isRecord(value)) return Object.values(value).every(isFeatureFlagPayload)
  return value === null || ['string', 'number', 'boolean'].includes(typeof value)
}
