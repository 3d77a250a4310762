import { join } from 'node:path'
import { findBrowser } from '@loomdesk/desktop-shell/browser'
import { chromium, type Browser } from 'playwright-core'
import { build, type Rolldown } from 'vite'

const root = join(import.meta.dirname, '../..')
// A secure one, as the application's own is.
const origin = 'http://gallery.localhost'

/** The component gallery, built into memory and shown by a browser that reaches nothing else. */
export class GalleryBrowser {
  readonly #browser: Browser
  readonly #files: ReadonlyMap<string, string | Uint8Array>

  private constructor(browser: Browser, files: ReadonlyMap<string, string | Uint8Array>) {
    this.#browser = browser
    this.#files = files
  }

  static async start(): Promise<GalleryBrowser> {
    const [browser, built] = await Promise.all([
      chromium.launch({ executablePath: findBrowser() }),
      build({
        configFile: join(root, 'vite.config.ts'),
        logLevel: 'warn',
        build: { write: false, minify: false, rolldownOptions: { input: join(root, 'src/renderer/gallery.html') } },
      }),
    ])
    const { output } = built as Rolldown.RolldownOutput
    return new GalleryBrowser(
      browser,
      new Map(output.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source])),
    )
  }

  /** Opens the gallery on a desktop with a mouse, or on a phone. */
  async open(device: 'desktop' | 'phone', appearance: { theme: string; colorVision?: string }) {
    const isPhone = device === 'phone'
    const context = await this.#browser.newContext({
      viewport: isPhone ? { width: 390, height: 844 } : { width: 1280, height: 820 },
      hasTouch: isPhone,
      isMobile: isPhone,
      reducedMotion: 'reduce',
    })
    await context.route('**', async (route) => {
      const path = new URL(route.request().url()).pathname
      const body = this.#files.get(path)
      if (body === undefined) return route.abort()
      return route.fulfill({ body: Buffer.from(body), contentType: contentTypes[path.split('.').at(-1)!] })
    })
    await context.addInitScript(
      (value) => localStorage.setItem('loomdesk.appearance', value),
      JSON.stringify(appearance),
    )
    const page = await context.newPage()
    await page.goto(`${origin}/gallery.html`)
    await page.getByRole('heading', { name: 'Buttons' }).waitFor()
    return page
  }

  close(): Promise<void> {
    return this.#browser.close()
  }
}

const contentTypes: Record<string, string> = {
  html: 'text/html',
  js: 'text/javascript',
  css: 'text/css',
  woff2: 'font/woff2',
}
