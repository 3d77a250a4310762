import { join } from 'node:path'
import { findBrowser } from '@loomdesk/desktop-shell/browser'
import type { EventEnvelope } from '@loomdesk/ipc'
import { chromium, type Browser, type Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import type { LoomDesk } from '../../src/preload/loomDesk.ts'
import './bridge.ts'

const root = join(import.meta.dirname, '../..')
// A secure one, as the application's own is.
const origin = 'http://interface.localhost'

/** In this process. The page's requests are answered by the stand-in for the main process. */
declare const loomDesk: LoomDesk

/** The interface as it is delivered, in a browser that reaches nothing else. `bridge` is its main process. */
export class InterfaceBrowser {
  readonly files: ReadonlyMap<string, string | Uint8Array>
  readonly #browser: Browser

  private constructor(browser: Browser, files: ReadonlyMap<string, string | Uint8Array>) {
    this.#browser = browser
    this.files = files
  }

  static async start(): Promise<InterfaceBrowser> {
    const [browser, built] = await Promise.all([
      chromium.launch({
        executablePath: findBrowser(),
        args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
      }),
      build({ configFile: join(root, 'vite.config.ts'), logLevel: 'error', build: { write: false } }),
    ])
    const { output } = built as Rolldown.RolldownOutput
    return new InterfaceBrowser(
      browser,
      new Map(output.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source])),
    )
  }

  /** `prepare` runs in the page before anything else. */
  async open(
    device: 'desktop' | 'phone',
    { storage = {}, prepare }: { storage?: Record<string, string>; prepare?: () => void } = {},
  ): Promise<Page> {
    const isPhone = device === 'phone'
    const context = await this.#browser.newContext({
      viewport: isPhone ? { width: 390, height: 844 } : { width: 1280, height: 820 },
      hasTouch: isPhone,
      isMobile: isPhone,
      reducedMotion: 'reduce',
    })
    await context.route('**', async (route) => {
      const path = new URL(route.request().url()).pathname
      const body = this.files.get(path === '/' ? '/index.html' : path)
      if (body === undefined) return route.abort()
      return route.fulfill({
        body: Buffer.from(body),
        contentType: contentTypes[path.split('.').at(-1)!] ?? 'text/html',
      })
    })
    const page = await context.newPage()
    await page.exposeFunction('askMain', (channel: string, argument: unknown) => loomDesk.invoke(channel, argument))
    await page.addInitScript((stored) => {
      for (const [key, value] of Object.entries(stored)) localStorage[key] ??= value
      const listeners = new Set<(event: EventEnvelope) => void>()
      Object.assign(globalThis, {
        loomDesk: {
          invoke: (globalThis as unknown as { askMain: LoomDesk['invoke'] }).askMain,
          onEvent(listener: (event: EventEnvelope) => void) {
            listeners.add(listener)
            return () => void listeners.delete(listener)
          },
          platform: 'linux',
          protocolVersion: 3,
          uiZoom: 1,
        },
        playEvent: (event: EventEnvelope) => {
          for (const listener of listeners) listener(event)
        },
      })
    }, storage)
    if (prepare) await page.addInitScript(prepare)
    await page.goto(origin)
    return page
  }

  close(): Promise<void> {
    return this.#browser.close()
  }
}

const contentTypes: Record<string, string> = {
  js: 'text/javascript',
  css: 'text/css',
  woff2: 'font/woff2',
}
