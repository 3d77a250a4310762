import type { EmbeddedView } from '@loomdesk/desktop-shell'

/** How many large pictures in a row count as a film, or a photograph that moves. */
const FILM_PICTURES = 4
const LARGE_PNG_BYTES = 300_000
/** After how long without a new picture a page is at rest. */
const REST_MS = 250
const RETRY_MS = 100
/** While the window draws one picture, the next is on its way. */
const MAX_AHEAD = 2

/**
 * Sends pictures of one page after the other, as fast as the window draws them: a slow one gets fewer, never old ones. They are
 * PNG, as JPEG washes out coloured text, and JPEG while what moves would make them too large.
 */
export class PagePictures {
  readonly #send: (picture: Uint8Array) => void
  #view: EmbeddedView | undefined
  #stop = () => {}
  #format: 'png' | 'jpeg' = 'png'
  #largeInRow = 0
  #lastAt = 0
  #resting: NodeJS.Timeout | undefined
  /** How many pictures the window has not drawn yet. */
  #ahead = 0
  /** The latest picture, while the window is behind. */
  #next: Buffer | undefined
  /**
   * What the browser still has to hear of the pictures since the last that was sent. While two are open, it leaves out
   * all others.
   */
  #acknowledgements: number[] = []

  constructor(send: (picture: Uint8Array) => void) {
    this.#send = send
  }

  show(view: EmbeddedView | undefined): void {
    if (view === this.#view) return
    this.#leave()
    this.#view = view
    if (!view) return
    const stops = [
      view.on('event', ({ method, params, sessionId }) => {
        if (method === 'Page.screencastFrame' && sessionId === view.sessionId) {
          this.#take(params as { data: string; sessionId: number })
        }
      }),
      view.on('closed', () => this.show(undefined)),
    ]
    this.#stop = () => {
      for (const stop of stops) stop()
      // The page may have closed.
      view.send('Page.stopScreencast').catch(() => {})
    }
    this.#begin(view, 'png')
  }

  /** Begins anew for a window that has lost what it was sent. */
  restart(): void {
    const view = this.#view
    this.show(undefined)
    this.show(view)
  }

  drawn(): void {
    if (this.#ahead > 0) this.#ahead--
    const next = this.#next
    this.#next = undefined
    if (!next) return
    this.#deliver(next)
    this.#awaitRest()
  }

  #leave(): void {
    clearTimeout(this.#resting)
    this.#stop()
    this.#stop = () => {}
    this.#ahead = 0
    this.#next = undefined
  }

  #begin(view: EmbeddedView, format: 'png' | 'jpeg'): void {
    this.#format = format
    this.#largeInRow = 0
    this.#next = undefined
    this.#acknowledgements = []
    view.send('Page.startScreencast', { format, quality: 85 }).catch(() => {
      // While a page navigates, there is nothing to capture for a moment.
      setTimeout(() => {
        if (this.#view === view) this.#begin(view, format)
      }, RETRY_MS).unref()
    })
  }

  #beginAgain(format: 'png' | 'jpeg'): void {
    const view = this.#view
    if (!view) return
    view.send('Page.stopScreencast').catch(() => {})
    this.#begin(view, format)
  }

  /** The browser leaves out what comes too fast, which may be the last picture. Beginning again brings it, and as PNG. */
  #awaitRest(): void {
    clearTimeout(this.#resting)
    this.#resting = setTimeout(() => {
      // Nobody may see the window now, and the page may move on and on.
      if (this.#ahead < MAX_AHEAD) this.#beginAgain('png')
    }, REST_MS).unref()
  }

  #deliver(picture: Buffer): void {
    this.#ahead++
    this.#send(picture)
    for (const sessionId of this.#acknowledgements.splice(0)) {
      this.#view?.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    }
  }

  #take({ data, sessionId }: { data: string; sessionId: number }): void {
    const picture = Buffer.from(data, 'base64')
    this.#acknowledgements.push(sessionId)
    if (this.#ahead < MAX_AHEAD) this.#deliver(picture)
    else this.#next = picture
    const now = performance.now()
    const isMoving = now - this.#lastAt < REST_MS
    this.#lastAt = now
    if (isMoving || this.#format === 'jpeg') this.#awaitRest()
    if (this.#format === 'jpeg') return
    this.#largeInRow = isMoving && picture.length > LARGE_PNG_BYTES ? this.#largeInRow + 1 : 0
    if (this.#largeInRow >= FILM_PICTURES) this.#beginAgain('jpeg')
  }
}
