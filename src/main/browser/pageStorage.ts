import type { EmbeddedView, EmbeddedViews } from '@loomdesk/desktop-shell'
import { PasswordWatch } from './passwordWatch.ts'

/** Where pages keep what they store. All that share it are signed in alike, and know the same passwords. */
export interface PageStorage {
  partition: string
  passwords: PasswordWatch
  /** Nobody wants its pages any more, not even one that is still opening. */
  isClosed?: boolean
  open(): Promise<EmbeddedView>
}

/** The first page of a preview is there before its server answers, as a browser takes long to start. */
export class PreviewStorage implements PageStorage {
  readonly partition: string
  readonly passwords: PasswordWatch
  isClosed = false
  readonly #storage: PageStorage
  #first: Promise<EmbeddedView> | undefined

  constructor(storage: PageStorage) {
    this.#storage = storage
    this.partition = storage.partition
    this.passwords = storage.passwords
    this.#first = storage.open()
    this.#first.catch(() => {})
  }

  readonly open = (): Promise<EmbeddedView> => {
    const first = this.#first
    this.#first = undefined
    return first?.catch(() => this.#storage.open()) ?? this.#storage.open()
  }

  /** Closes the first page if nobody has used it. */
  async close(): Promise<void> {
    this.isClosed = true
    const first = this.#first
    this.#first = undefined
    const view = await first?.catch(() => undefined)
    view?.close()
  }
}

export function createPageStorage(
  views: Pick<EmbeddedViews, 'open' | 'watchRequests'>,
  partition: string,
): PageStorage {
  const passwords = new PasswordWatch((mayLeave) => views.watchRequests(partition, mayLeave))
  return {
    partition,
    passwords,
    async open() {
      const view = await views.open(partition)
      // This may be the first page of a new browser process.
      await passwords.resume()
      return view
    },
  }
}
