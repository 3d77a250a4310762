import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { BrowserProcess, PageTarget } from './browserProcess.ts'
import { readPlacement, writePlacement } from './profile.ts'
import type { Rectangle, WindowOptions } from './shell.ts'

type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

interface BrowserBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: WindowState
}

// The browser does not tell when somebody moves a window.
const readEveryMs = 500
const settlesWithinMs = 100

/** Where a window stands. Knows it still when the window has closed. */
export class WindowPlace {
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  /** Where it returns to when it is un-maximised. */
  normalBounds: Rectangle = this.bounds
  isMaximized = false
  isMinimized = false
  readonly #browser: BrowserProcess
  readonly #onChange: () => void
  #windowId = 0
  #known: BrowserBounds | undefined
  #timer: NodeJS.Timeout | undefined

  constructor(browser: BrowserProcess, onChange: () => void) {
    this.#browser = browser
    this.#onChange = onChange
  }

  /** Puts the window where it is wanted. Mostly the browser has already opened it there. */
  async settle(
    { targetId }: PageTarget,
    { bounds, maximized }: Pick<WindowOptions, 'bounds' | 'maximized'>,
  ): Promise<void> {
    const found = await this.#browser.devTools.send<{ windowId: number; bounds: BrowserBounds }>(
      'Browser.getWindowForTarget',
      { targetId },
    )
    this.#windowId = found.windowId
    const { left, top, windowState } = found.bounds
    const normal = { x: bounds.x ?? left, y: bounds.y ?? top, width: bounds.width, height: bounds.height }
    if (!isDeepStrictEqual(readPlacement(this.#browser.profile), { normal, maximized })) {
      // A maximised window cannot be moved.
      if (windowState !== 'normal') await this.#set({ windowState: 'normal' })
      await this.#set({ left: normal.x, top: normal.y, width: normal.width, height: normal.height })
      if (maximized) await this.#set({ windowState: 'maximized' })
    }
    this.bounds = this.normalBounds = normal
    this.isMaximized = maximized
    // The window may close at any moment.
    const read = () => void this.#read().catch(() => {})
    read()
    this.#timer = setInterval(read, readEveryMs).unref()
  }

  async change(windowState: WindowState): Promise<void> {
    await this.#set({ windowState })
    await sleep(settlesWithinMs)
    await this.#read()
  }

  /** The window has closed. */
  leave(): void {
    clearInterval(this.#timer)
  }

  /** Lets the next start open the window here. The browser must have ended. */
  remember(): void {
    writePlacement(this.#browser.profile, { normal: this.normalBounds, maximized: this.isMaximized })
  }

  #set(bounds: Partial<BrowserBounds>): Promise<unknown> {
    return this.#browser.devTools.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds })
  }

  /** Takes over where the window is once it has come to rest: on its way it passes through odd places. */
  async #read(): Promise<void> {
    let found = await this.#get()
    while (!isDeepStrictEqual(found, this.#known)) {
      await sleep(settlesWithinMs)
      const later = await this.#get()
      if (isDeepStrictEqual(found, later)) this.#take(found)
      found = later
    }
  }

  async #get(): Promise<BrowserBounds> {
    const parameters = { windowId: this.#windowId }
    const { bounds } = await this.#browser.devTools.send<{ bounds: BrowserBounds }>(
      'Browser.getWindowBounds',
      parameters,
    )
    return bounds
  }

  #take(found: BrowserBounds): void {
    this.#known = found
    const { left: x, top: y, width, height, windowState } = found
    this.isMinimized = windowState === 'minimized'
    // A window that is out of sight or fills the whole screen keeps its place for later.
    if (windowState !== 'normal' && windowState !== 'maximized') return
    this.isMaximized = windowState === 'maximized'
    this.bounds = { x, y, width, height }
    if (!this.isMaximized) this.normalBounds = this.bounds
    this.#onChange()
  }
}
