import { type FSWatcher, watch } from 'node:fs'
import { basename, dirname } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { deepFreeze, type JsonObject } from '@loomdesk/engine-shared'
import { localizedError, type Setting } from '@loomdesk/ipc'
import { type ConfigDamage, ConfigFile } from './configFile.ts'
import { assertNotManaged, getImposedValue, type ImposedValue, listImposedValues } from './managedPolicy.ts'

type ChangeListener = (keys: readonly string[]) => void

/**
 * What people, services and the organisation have chosen. A setting holds the organisation's value, else the stored one, else
 * its default.
 */
export class ConfigStore {
  readonly #path: string
  readonly #file: ConfigFile
  readonly #listeners = new Set<ChangeListener>()
  /** There as long as there are listeners. */
  #watcher: FSWatcher | undefined
  /** What the listeners know. */
  #announced: JsonObject = {}
  /** What the settings hold, worked out once for each state of the file. */
  #values = new Map<Setting, unknown>()
  #valuesOf: JsonObject | undefined

  /** Opens `config.json`, which need not exist. */
  constructor(path: string) {
    this.#path = path
    this.#file = new ConfigFile(path)
  }

  /** There when the settings could not be read as the application started. */
  get damage(): ConfigDamage | undefined {
    return this.#file.damage
  }

  /** What holds at this moment, whoever wrote it. Lists and objects are frozen, because all callers share them. */
  get<Value>(setting: Setting<string, Value>): Value {
    const config = this.#file.read()
    if (config !== this.#valuesOf) {
      this.#values.clear()
      this.#valuesOf = config
    }
    if (!this.#values.has(setting)) this.#values.set(setting, resolve(setting, config))
    return this.#values.get(setting) as Value
  }

  /** What the organisation imposes, and from which layer of its policy that comes. */
  getImposed(setting: Setting): ImposedValue | undefined {
    return getImposedValue(setting, this.#file.read())
  }

  /** Stores a choice; `undefined` goes back to the default. It fails for what the schema refuses or the organisation imposes. */
  async set<Value>(setting: Setting<string, Value>, value: Value | undefined): Promise<void> {
    await this.#write(setting, () => value)
  }

  /** Works the new value out from the present one while no other writer of any process can. */
  async change<Value>(
    setting: Setting<string, Value>,
    change: (current: Value) => Value | undefined | Promise<Value | undefined>,
  ): Promise<void> {
    await this.#write(setting, (config) => change(resolve(setting, config)))
  }

  /** Finds the settings that nobody could declare, as their keys end with a name that a person has given. */
  listKeys(prefix: string): string[] {
    const config = this.#file.read()
    const keys = Object.keys({ ...config, ...listImposedValues(config) })
    return keys.filter((key) => key.startsWith(prefix) && key !== prefix)
  }

  /** Removes them all at once, whoever has chosen them. */
  async removeKeys(isMeant: (key: string) => boolean): Promise<void> {
    if (!Object.keys(this.#file.read()).some(isMeant)) return
    await this.#file.mutate((config) => {
      for (const key of Object.keys(config).filter(isMeant)) config[key] = undefined
    })
    this.#announce()
  }

  async #write<Value>(
    setting: Setting<string, Value>,
    choose: (config: JsonObject) => Value | undefined | Promise<Value | undefined>,
  ): Promise<void> {
    await this.#file.mutate(async (config) => {
      assertNotManaged(setting, config)
      const value = await choose(config)
      config[setting.key] = value === undefined ? undefined : accept(setting, value)
    })
    this.#announce()
  }

  /** Tells of every change of what holds, also by another process. Answers a function that ends it. */
  onChange(listener: ChangeListener): () => void {
    if (this.#listeners.size === 0) this.#follow()
    // Two calls are two subscriptions, also of one function.
    const own: ChangeListener = (keys) => listener(keys)
    this.#listeners.add(own)
    return () => {
      this.#listeners.delete(own)
      if (this.#listeners.size === 0) this.#watcher?.close()
    }
  }

  #follow(): void {
    this.#announced = this.#read() ?? {}
    try {
      // A write replaces the file, so only its folder can be watched.
      this.#watcher = watch(dirname(this.#path), { persistent: false }, (_, name) => {
        if (name === null || name === basename(this.#path)) this.#announce()
      }).on('error', warnOfMissingWatcher)
    } catch (error) {
      warnOfMissingWatcher(error)
    }
  }

  #announce(): void {
    const [before, now] = [this.#announced, this.#read()]
    if (this.#listeners.size === 0 || !now || now === before) return
    this.#announced = now
    const keys = [
      ...new Set([
        ...listDifferences(before, now),
        ...listDifferences(listImposedValues(before), listImposedValues(now)),
      ]),
    ]
    if (keys.length === 0) return
    for (const listener of this.#listeners) {
      try {
        listener(keys)
      } catch (error) {
        // A failing listener must not make a stored change look failed.
        process.emitWarning(error instanceof Error ? error : String(error))
      }
    }
  }

  /** Nothing while the file cannot be read: whoever asks for a setting learns why. */
  #read(): JsonObject | undefined {
    try {
      return this.#file.read()
    } catch {
      return undefined
    }
  }
}

/** A system can run out of watchers. What this process changes is told without one. */
function warnOfMissingWatcher(error: unknown): void {
  process.emitWarning(`The settings are not watched: ${String(error)}`)
}

function resolve<Value>(setting: Setting<string, Value>, config: JsonObject): Value {
  const imposed = readImposed(setting, config)
  const isStored = setting.changedBy !== 'organization' && Object.hasOwn(config, setting.key)
  const value = imposed ? imposed.value : isStored ? config[setting.key] : undefined
  if (value === undefined) return setting.default
  const { success, data, error } = check(setting, value)
  if (!success && setting.mustBeValid) throw new Error(error.issues[0]?.message, { cause: error })
  return success ? deepFreeze(data) : (setting.mend?.(value) ?? setting.default)
}

/** A malformed policy leaves a person their own choices, so that the application starts and can get another policy. */
function readImposed(setting: Setting, config: JsonObject): ImposedValue | undefined {
  try {
    return getImposedValue(setting, config)
  } catch (error) {
    if (setting.changedBy === 'organization') throw error
    return undefined
  }
}

function accept<Value>(setting: Setting<string, Value>, value: Value): Value {
  const { success, data, error } = check(setting, value)
  if (success) return data
  throw localizedError(error.issues[0]?.message ?? '', 'config.refused', { key: setting.key }, error)
}

function check<Value>({ key, schema }: Setting<string, Value>, value: unknown) {
  // For schemas that have no message of their own.
  return schema.safeParse(value, { error: () => `The setting "${key}" cannot have this value.` })
}

function listDifferences(before: JsonObject, now: JsonObject): string[] {
  return Object.keys({ ...before, ...now }).filter((key) => !isDeepStrictEqual(before[key], now[key]))
}
