import { formatError } from '@loomdesk/engine-shared/browser'
import type { invoke as invokeChannel } from '../ipc/index.ts'

export interface ConfigEntry {
  /** Undefined for a setting that nobody has written yet. */
  value: unknown
  /** The main process has answered, or failed to. */
  loaded: boolean
  failed: boolean
}

interface ConfigValuesNeeds {
  invoke: typeof invokeChannel
  /** A remote page must not change the settings of the desktop. */
  isRemoteClient: boolean
  /** Tells the person that a change was not kept. */
  onFailure(error: PersistConfigError): void
}

/** A change of a setting that did not reach the main process's file. */
export class PersistConfigError extends Error {
  override readonly name = 'PersistConfigError'
  readonly key: string
  readonly reason: 'local-only' | 'write-failed'

  constructor(key: string, reason: 'local-only' | 'write-failed', cause?: unknown) {
    const detail = formatError(cause)
    super(
      reason === 'local-only'
        ? `[config] "${key}" was not persisted: settings are local to the desktop and do not persist on a remote client.`
        : `[config] failed to persist "${key}": ${detail}`,
      { cause },
    )
    this.key = key
    this.reason = reason
  }
}

interface Entry extends ConfigEntry {
  /** What the main process has, for when a change fails. */
  persisted: unknown
  reading: Promise<void>
  /** The last write on its way. */
  writing: Promise<unknown>
  /** Writes that have not ended. */
  pending: number
  changes: number
}

/** The settings on screen: one value a key for the whole page, shown at once and taken back when it was not kept. */
export class ConfigValues {
  readonly #needs: ConfigValuesNeeds
  readonly #entries = new Map<string, Entry>()
  readonly #listeners = new Map<string, Set<() => void>>()

  constructor(needs: ConfigValuesNeeds) {
    this.#needs = needs
  }

  /** Reads the setting the first time that anybody asks for it. */
  get(key: string): ConfigEntry {
    return this.#entries.get(key) ?? this.#read(key)
  }

  /** A setting that nobody looks at any more is read anew the next time: the main process may have changed it. */
  subscribe(key: string, listener: () => void): () => void {
    const listeners = this.#listeners.get(key) ?? new Set()
    this.#listeners.set(key, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      if (listeners.size > 0) return
      this.#listeners.delete(key)
      this.#forgetUnused(key)
    }
  }

  /**
   * The change gets the value as it is once it has been read, so that nothing written before the page is lost. Without that
   * value nothing is written.
   */
  async change(key: string, change: (value: unknown) => unknown): Promise<void> {
    const entry = this.#entries.get(key) ?? this.#read(key)
    if (!entry.loaded) await entry.reading
    if (this.#entries.get(key)?.failed) {
      this.#needs.onFailure(new PersistConfigError(key, 'write-failed', new Error('its value could not be read')))
    } else {
      await this.set(key, change(this.get(key).value))
    }
  }

  async set(key: string, value: unknown): Promise<void> {
    const entry = this.#entries.get(key) ?? this.#read(key)
    const before = entry.writing
    this.#update(key, { value, changes: entry.changes + 1, pending: entry.pending + 1 })
    const write = this.#write(key, value, Promise.all([entry.reading, before]))
    this.#update(key, { writing: write })
    await write
  }

  async #write(key: string, value: unknown, earlier: Promise<unknown>): Promise<void> {
    await earlier
    try {
      if (this.#needs.isRemoteClient) throw new PersistConfigError(key, 'local-only')
      await this.#needs.invoke('config:set', { key, value })
      this.#update(key, { persisted: value })
    } catch (error) {
      const entry = this.#entries.get(key)
      // A later change stays on screen until its own write has failed.
      if (entry && Object.is(entry.value, value)) this.#update(key, { value: entry.persisted })
      this.#needs.onFailure(
        error instanceof PersistConfigError ? error : new PersistConfigError(key, 'write-failed', error),
      )
    }
    this.#update(key, { pending: (this.#entries.get(key)?.pending ?? 1) - 1 })
    this.#forgetUnused(key)
  }

  #read(key: string): Entry {
    const reading = this.#load(key)
    const entry: Entry = {
      value: undefined,
      loaded: false,
      failed: false,
      persisted: undefined,
      reading,
      writing: reading,
      pending: 0,
      changes: 0,
    }
    this.#entries.set(key, entry)
    return entry
  }

  async #load(key: string): Promise<void> {
    try {
      const value = await this.#needs.invoke('config:get', { key })
      const isChanged = (this.#entries.get(key)?.changes ?? 0) > 0
      this.#update(key, { persisted: value, loaded: true, ...(!isChanged && { value }) })
    } catch {
      this.#update(key, { loaded: true, failed: true })
    }
  }

  #forgetUnused(key: string): void {
    if (!this.#listeners.has(key) && this.#entries.get(key)?.pending === 0) this.#entries.delete(key)
  }

  #update(key: string, change: Partial<Entry>): void {
    const entry = this.#entries.get(key)
    if (!entry) return
    this.#entries.set(key, { ...entry, ...change })
    for (const listener of this.#listeners.get(key) ?? []) listener()
  }
}
