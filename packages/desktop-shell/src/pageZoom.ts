import { setTimeout as sleep } from 'node:timers/promises'
import { pageHost } from './address.ts'
import type { BrowserProcess } from './browserProcess.ts'
import { readZoom } from './profile.ts'

const settingsPage = 'chrome://settings/appearance'
const settingsLoadWithinMs = 30_000

/** How large a browser shows its pages. */
export class PageZoom {
  /** How many window pixels a CSS pixel measures, or soon will. */
  factor = 1
  readonly #browser: BrowserProcess
  #applying: Promise<void> | undefined

  constructor(browser: BrowserProcess) {
    this.#browser = browser
  }

  /** Mostly the browser has already opened the page like that. */
  async settle(factor: number): Promise<void> {
    this.factor = factor
    if (Math.abs(readZoom(this.#browser.profile) - factor) > 0.001) await this.change(factor)
  }

  change(factor: number): Promise<void> {
    this.factor = factor
    this.#applying ??= this.#apply()
    return this.#applying
  }

  /** Applies the zoom by the browser's own settings, as nothing else can. They open for a moment, out of sight. */
  async #apply(): Promise<void> {
    const { devTools } = this.#browser
    let targetId: string | undefined
    try {
      const page = await this.#browser.openMinimized(settingsPage)
      targetId = page.targetId
      const evaluate = async (expression: string) => {
        const { result } = await devTools.send<{ result: { value?: unknown } }>(
          'Runtime.evaluate',
          { expression, awaitPromise: true },
          page.sessionId,
        )
        return result.value
      }
      const deadline = Date.now() + settingsLoadWithinMs
      while (!(await evaluate(`typeof chrome === 'object' && 'settingsPrivate' in chrome`))) {
        if (Date.now() > deadline) throw new Error('The browser does not open its settings.')
        await sleep(20)
      }
      let applied: number | undefined
      while (applied !== this.factor) {
        applied = this.factor
        // What the person chose with the browser's own shortcuts would stand above it.
        const isDone = await evaluate(
          `chrome.send('removeZoomLevel', ['${pageHost}'])
          new Promise((done) => chrome.settingsPrivate.setDefaultZoom(${applied}, done))`,
        )
        if (isDone !== true) throw new Error('The browser does not change the size of its pages.')
      }
    } finally {
      this.#applying = undefined
      if (targetId !== undefined) this.#browser.close(targetId)
    }
  }
}
