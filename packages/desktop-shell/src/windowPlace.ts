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
const readEveryMs = 1000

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
  #timer: NodeJS.Timeout | undefined

  constructor(browser: BrowserProcess, onChange: () => void) {
    this.#browser = browser
    this.#onChange = onChange
  }

  /** Puts the window where it is wanted. Mostly the browser has already opened it there. */
  async take(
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
    this.normalBounds = normal
    await this.#read()
    this.#timer = setInterval(() => this.#read().catch(() => {}), readEveryMs).unref()
  }

  async change(windowState: WindowState): Promise<void> {
    await this.#set({ windowState })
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

  async #read(): Promise<void> {
    const answer = await this.#browser.devTools.send<{ bounds: BrowserBounds }>('Browser.getWindowBounds', {
      windowId: this.#windowId,
    })
    const { left: x, top: y, width, height, windowState } = answer.bounds
    this.isMinimized = windowState === 'minimized'
    // A window that is out of sight or fills the whole screen keeps its place for later.
    if (windowState !== 'normal' && windowState !== 'maximized') return
    const bounds = { x, y, width, height }
    const isMaximized = windowState === 'maximized'
    if (isMaximized === this.isMaximized && isDeepStrictEqual(bounds, this.bounds)) return
    this.isMaximized = isMaximized
    this.bounds = bounds
    if (!isMaximized) this.normalBounds = bounds
    this.#onChange()
  }
}
