import { globSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { findBrowser } from '@loomdesk/desktop-shell/browser'
import { chromium, type Browser, type BrowserContext } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { projectRoot } from '../../tools/process.ts'

/** One page of the interface in a browser that reaches nothing else. */
export class BuiltPage {
  /** The address of the page. Browsers take it for a secure one, like the application's own. */
  readonly address: string
  /** What the page can load, by path. */
  readonly files: ReadonlyMap<string, string | Uint8Array>
  readonly #browser: Browser

  private constructor(address: string, files: BuiltPage['files'], browser: Browser) {
    this.address = address
    this.files = files
    this.#browser = browser
  }

  static async start(page: 'index.html' | 'gallery.html' | 'conversation.html'): Promise<BuiltPage> {
    const [browser, files] = await Promise.all([
      chromium.launch({ executablePath: findBrowser() }),
      page === 'index.html' ? readApplicationPage() : buildPage(page),
    ])
    return new BuiltPage(`http://loomdesk.localhost/${page}`, new Map(files), browser)
  }

  /** A desktop with a mouse, or a phone. */
  async openDevice(device: 'desktop' | 'phone'): Promise<BrowserContext> {
    const isPhone = device === 'phone'
    const context = await this.#browser.newContext({
      viewport: isPhone ? { width: 390, height: 844 } : { width: 1280, height: 820 },
      hasTouch: isPhone,
      isMobile: isPhone,
      colorScheme: 'dark',
      reducedMotion: 'reduce',
    })
    // Half a minute, as it would be, is too short for a busy machine.
    context.setDefaultTimeout(240_000)
    await context.route('**', async (route) => {
      const path = new URL(route.request().url()).pathname
      const body = this.files.get(path)
      if (body === undefined) return route.abort()
      return route.fulfill({ body: Buffer.from(body), contentType: contentTypes[path.split('.').at(-1)!] })
    })
    return context
  }

  /** Closes the pages of a test. They would go on drawing. */
  async closeDevices(): Promise<void> {
    await Promise.all(this.#browser.contexts().map((context) => context.close()))
  }

  close(): Promise<void> {
    return this.#browser.close()
  }
}

type PageFile = readonly [path: string, content: string | Uint8Array]

/** Reads the application's page, which has been built before the tests run. */
function readApplicationPage(): PageFile[] {
  const folder = join(projectRoot, 'dist', 'page')
  const files = globSync('**/*.*', { cwd: folder, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = files.map(({ name, parentPath }) => join(parentPath, name))
  return paths.map((path) => [`/${relative(folder, path)}`, readFileSync(path)])
}

async function buildPage(page: string): Promise<PageFile[]> {
  const { NODE_ENV } = process.env
  // As people get theirs. What packages have for developers takes twice as long.
  process.env.NODE_ENV = 'production'
  const built = await build({
    configFile: join(projectRoot, 'vite.config.ts'),
    logLevel: 'error',
    build: { write: false, rolldownOptions: { input: join(projectRoot, 'src/renderer', page) } },
  })
  // Measurements use this as well, where `vi` cannot do it.
  if (NODE_ENV === undefined) delete process.env.NODE_ENV
  else process.env.NODE_ENV = NODE_ENV
  const { output } = built as Rolldown.RolldownOutput
  return output.map((file) => [`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source])
}

const contentTypes: Record<string, string> = {
  html: 'text/html',
  js: 'text/javascript',
  css: 'text/css',
  woff2: 'font/woff2',
}
