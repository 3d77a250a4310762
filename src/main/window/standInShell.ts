/*
 * Replaces the desktop shell, its windows and their pages with in-memory objects for tests. The
 * shell keeps each window it opens together with the options it was given, and windows and pages
 * record questions, events and reloads. Tests trigger moves, crashes and hangs by method calls,
 * which reach the code under test through event emitters. Listeners run synchronously, before the
 * triggering call returns.
 */
import { EventEmitter } from 'node:events'
import type {
  DesktopShell,
  PageGone,
  Rectangle,
  ShellPage,
  ShellQuestion,
  ShellWindow,
  WindowOptions,
} from '@loomdesk/desktop-shell'

/** A desktop without a screen, for tests. They play the person and the system: move windows, crash pages, answer. */
export class StandInShell implements Pick<
  DesktopShell,
  'appDataDir' | 'ask' | 'packaged' | 'resourcesDir' | 'displays' | 'version'
> {
  readonly appDataDir: string
  readonly packaged = false
  readonly version = '1.2.3'
  readonly resourcesDir = ''
  screens: Rectangle[] = [{ x: 0, y: 0, width: 1920, height: 1080 }]
  /**
   * In order of opening, so a window that replaces a dead one is found at the next index.
   */
  readonly opened: { options: WindowOptions; window: StandInWindow }[] = []

  constructor(appDataDir: string) {
    this.appDataDir = appDataDir
  }

  async displays(): Promise<readonly Rectangle[]> {
    return this.screens
  }

  /** What the person is asked while there is no window. */
  readonly questions: ShellQuestion[] = []
  async ask(question: ShellQuestion): Promise<boolean> {
    this.questions.push(question)
    return true
  }

  async openWindow(options: WindowOptions): Promise<StandInWindow> {
    // Options without a position put the window at 0, 0. The spread comes last so that a given
    // position wins.
    const window = new StandInWindow({ x: 0, y: 0, ...options.bounds }, options.maximized)
    this.opened.push({ options, window })
    return window
  }
}

export class StandInWindow implements ShellWindow {
  readonly page = new StandInPage()
  readonly questions: ShellQuestion[] = []
  readonly events: unknown[] = []
  zoom = 1
  /** What the person says to each question. */
  answer = true
  readonly #emitter = new EventEmitter()
  #normalBounds: Rectangle
  #maximized: boolean
  #closed = false
  #crashed = false

  constructor(bounds: Rectangle = { x: 0, y: 0, width: 800, height: 600 }, maximized = false) {
    this.#normalBounds = bounds
    this.#maximized = maximized
  }

  isDestroyed(): boolean {
    return this.#closed
  }
  hasCrashed(): boolean {
    return this.#crashed
  }
  isMaximized(): boolean {
    return this.#maximized
  }
  bounds(): Rectangle {
    // Maximised, it reports the full screen instead of its normal bounds, so a test can tell which
    // of the two was saved.
    return this.#maximized ? { x: 0, y: 0, width: 1920, height: 1080 } : this.#normalBounds
  }
  normalBounds(): Rectangle {
    return this.#normalBounds
  }
  moveTo(bounds: Rectangle): void {
    this.#normalBounds = bounds
    this.#emitter.emit('bounds-changed')
  }
  maximize(): void {
    this.#maximized = true
    this.#emitter.emit('bounds-changed')
  }
  show(): void {}
  focus(): void {}
  restore(): void {}
  minimize(): void {}
  close(): void {
    // Set before the event, so listeners already find the window destroyed. `confirmClose` is not
    // consulted here; tests call it from the recorded options.
    this.#closed = true
    this.#emitter.emit('closed')
  }
  /** The program that shows it dies. */
  crash(): void {
    // Must come before closing: the `closed` listeners read `hasCrashed` to decide whether to open
    // the window again.
    this.#crashed = true
    this.close()
  }
  setZoom(factor: number): void {
    this.zoom = factor
  }
  hang(): void {
    this.#emitter.emit('unresponsive')
  }
  send(event: unknown): void {
    this.events.push(event)
  }
  sendPicture(): void {}
  async saveFile(): Promise<undefined> {}
  async ask(question: ShellQuestion): Promise<boolean> {
    this.questions.push(question)
    return this.answer
  }
  on(event: 'closed' | 'unresponsive' | 'bounds-changed', listener: () => void): () => void {
    this.#emitter.on(event, listener)
    // Calling the returned function removes just this listener.
    return () => void this.#emitter.off(event, listener)
  }
}

class StandInPage implements ShellPage {
  reloads = 0
  /** What the next reloads fail with. */
  reloadFailures: Error[] = []
  readonly #emitter = new EventEmitter()

  isDestroyed(): boolean {
    return false
  }
  async reload(): Promise<void> {
    // Counts attempts, including those that then fail. Each queued failure is used once, and with
    // none left the reload succeeds.
    this.reloads++
    const failure = this.reloadFailures.shift()
    if (failure) throw failure
  }
  crash(details: PageGone = { reason: 'crashed', exitCode: 11 }): void {
    this.#emitter.emit('render-process-gone', details)
  }
  forceCrash(): void {
    // Raises the same event as any crash, with a reason other than `clean-exit`, so the recovery
    // reacts to it.
    this.crash({ reason: 'killed', exitCode: 9 })
  }
  on(event: 'render-process-gone', listener: (details: PageGone) => void): () => void {
    this.#emitter.on(event, listener)
    return () => void this.#emitter.off(event, listener)
  }
}
