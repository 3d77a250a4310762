import type { EmbeddedView } from '@loomdesk/desktop-shell'

/** So many large pictures in a row are a film, or a photograph that moves. */
const FILM_PICTURES = 4
const LARGE_PNG_BYTES = 300_000
/** Without a new picture for that long, the page is at rest. */
const REST_MS = 250
const RETRY_MS = 100

interface Picture {
  data: Buffer
  /** By which the browser knows it. */
  sessionId: number
}

/**
 * Sends pictures of one page after the other, the next one when the last is drawn: a slow window gets fewer, never old ones.
 * They are PNG, as JPEG washes out coloured text, and JPEG while what moves would make them too large.
 */
export class PagePictures {
  readonly #send: (picture: Uint8Array) => void
  #view: EmbeddedView | undefined
  #stop = () => {}
  #format: 'png' | 'jpeg' = 'png'
  #largeInRow = 0
  #lastAt = 0
  #resting: NodeJS.Timeout | undefined
  #isDrawing = false
  /** It waits until the window has drawn the one before. Meanwhile the browser makes no other. */
  #next: Picture | undefined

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
    this.#isDrawing = false
    const next = this.#next
    this.#next = undefined
    if (next) this.#deliver(next)
  }

  #leave(): void {
    clearTimeout(this.#resting)
    this.#stop()
    this.#stop = () => {}
    this.#isDrawing = false
    this.#next = undefined
  }

  #begin(view: EmbeddedView, format: 'png' | 'jpeg'): void {
    this.#format = format
    this.#largeInRow = 0
    this.#next = undefined
    view.send('Page.startScreencast', { format, quality: 85 }).catch(() => {
      // For a moment a page that leads elsewhere has nothing to show.
      setTimeout(() => {
        if (this.#view === view) this.#begin(view, format)
      }, RETRY_MS).unref()
    })
  }

  #change(format: 'png' | 'jpeg'): void {
    const view = this.#view
    if (!view || format === this.#format) return
    view.send('Page.stopScreencast').catch(() => {})
    this.#begin(view, format)
  }

  #deliver({ data, sessionId }: Picture): void {
    this.#isDrawing = true
    this.#send(data)
    this.#view?.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
  }

  #take({ data, sessionId }: { data: string; sessionId: number }): void {
    const picture = { data: Buffer.from(data, 'base64'), sessionId }
    if (this.#isDrawing) this.#next = picture
    else this.#deliver(picture)
    const now = performance.now()
    const isMoving = now - this.#lastAt < REST_MS
    this.#lastAt = now
    if (this.#format === 'png') {
      this.#largeInRow = isMoving && picture.data.length > LARGE_PNG_BYTES ? this.#largeInRow + 1 : 0
      if (this.#largeInRow >= FILM_PICTURES) this.#change('jpeg')
    } else {
      clearTimeout(this.#resting)
      this.#resting = setTimeout(() => this.#change('png'), REST_MS).unref()
    }
  }
}
