import { formatError } from '@loomdesk/engine-shared/browser'
import type { invoke as invokeChannel } from '../ipc/index.ts'
import { answerTogether } from './answerTogether.ts'
import { SharedReading } from './sharedReading.ts'

interface ConfigValueNeeds {
  invoke: typeof invokeChannel
  /** A remote page must not change the settings of the desktop. */
  isRemoteClient: boolean
  /** Calls back when the setting may have changed elsewhere. Answers a function that ends it. */
  follow(onChange: () => void): () => void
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

/** A setting without a default that nobody has chosen holds nothing. */
interface Holding {
  held: unknown
}

/** One setting for the whole page. A change shows at once, and is taken back when it was not kept. */
export class ConfigValue {
  readonly #key: string
  readonly #needs: ConfigValueNeeds
  readonly #reading: SharedReading<Holding>
  readonly getState: SharedReading<Holding>['getState']
  readonly subscribe: SharedReading<Holding>['subscribe']
  /** What the main process has, for when a change fails. */
  #stored: Holding = { held: undefined }
  /** Ends with the last change on its way, and never fails. */
  #writing: Promise<void> = Promise.resolve()

  constructor(key: string, needs: ConfigValueNeeds) {
    this.#key = key
    this.#needs = needs
    this.#reading = new SharedReading({ read: () => this.#read(), follow: (onChange) => needs.follow(onChange) })
    this.getState = this.#reading.getState
    this.subscribe = this.#reading.subscribe
  }

  set(value: unknown): Promise<void> {
    this.#reading.publish({ held: value })
    const writing = this.#write(value).catch(async (error: unknown) => {
      // After a later change, that one stays on screen.
      if (this.#writing === writing) this.#reading.publish(this.#stored)
      const isKnown = error instanceof PersistConfigError
      this.#needs.onFailure(isKnown ? error : new PersistConfigError(this.#key, 'write-failed', error))
    })
    this.#writing = writing
    return writing
  }

  /**
   * The change gets the value as it is once it has been read, so that nothing written before the page is lost. Without that
   * value nothing is written.
   */
  async change(change: (value: unknown) => unknown): Promise<void> {
    if (!this.getState().value) await this.#reading.reload()
    const { value } = this.getState()
    if (value) {
      await this.set(change(value.held))
    } else {
      const cause = new Error('its value could not be read')
      this.#needs.onFailure(new PersistConfigError(this.#key, 'write-failed', cause))
    }
  }

  async #read(): Promise<Holding> {
    // Waits for a running write, or the older value would be read.
    await this.#writing
    this.#stored = { held: await answerTogether(this.#needs.invoke('config:get', { key: this.#key })) }
    return this.#stored
  }

  async #write(value: unknown): Promise<void> {
    if (this.#needs.isRemoteClient) throw new PersistConfigError(this.#key, 'local-only')
    await this.#needs.invoke('config:set', { key: this.#key, value })
    this.#stored = { held: value }
  }
}
