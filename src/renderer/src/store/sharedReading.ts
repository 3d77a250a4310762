import { formatError } from '@loomdesk/engine-shared/browser'
import { onReconnect } from '../ipc/index.ts'
import { joinStops } from './joinStops.ts'
import { Store } from './store.ts'

export interface ReadingState<Value> {
  /** Undefined until it has been read once. */
  value: Value | undefined
  /** Why the last attempt to read it failed. */
  error: string | null
}

interface SharedReadingNeeds<Value> {
  /** What it shows first stands until the whole value is there. */
  read(showFirst: (beginning: Value) => void): Promise<Value>
  /** Calls back when the value has changed in the main process. Answers a function that ends it. */
  follow?(onChange: () => void): () => void
}

/** Something of the main process that several components show: they share one request and one subscription. */
export class SharedReading<Value> {
  readonly #needs: SharedReadingNeeds<Value>
  /** The first listener has the value read again, since nobody followed it before. */
  readonly #state = new Store<ReadingState<Value>>({ value: undefined, error: null }, () => {
    const reload = () => void this.reload()
    const stop = joinStops([onReconnect(reload), this.#needs.follow?.(reload)])
    reload()
    return stop
  })
  readonly getState = this.#state.getState
  readonly subscribe = this.#state.subscribe
  #reading: Promise<void> | undefined
  /** The answer on its way is older than a change. */
  #isOutdated = false

  constructor(needs: SharedReadingNeeds<Value>) {
    this.#needs = needs
  }

  /** Ends when a value that is no older than this call is there, or could not be read. */
  readonly reload = (): Promise<void> => {
    this.#isOutdated = true
    this.#reading ??= this.#read().finally(() => (this.#reading = undefined))
    return this.#reading
  }

  /** Takes the value that the answer to a change has brought. */
  publish(value: Value): void {
    this.#isOutdated = true
    this.#state.set({ value, error: null })
  }

  async #read(): Promise<void> {
    let latest: ReadingState<Value>
    do {
      this.#isOutdated = false
      try {
        const value = await this.#needs.read((beginning) => this.#state.set({ value: beginning, error: null }))
        latest = { value, error: null }
      } catch (error) {
        latest = { value: this.#state.getState().value, error: formatError(error) }
      }
    } while (this.#isOutdated)
    const known = this.#state.getState()
    if (known.error !== latest.error || !Object.is(known.value, latest.value)) this.#state.set(latest)
  }
}
