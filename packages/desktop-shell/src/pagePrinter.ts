import { randomUUID } from 'node:crypto'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findBrowser } from './browser.ts'
import { BrowserProcess, type PageTarget } from './browserProcess.ts'

/** How long a page may take, from its text to its file. */
const MAX_PAGE_MS = 30_000
/** How long the browser stays for further pages, since its start takes longest. */
const REST_MS = 60_000
const PROFILE_PREFIX = 'loomdesk-printing-'

interface PrinterOptions {
  crashDumpsDir: string
}

type Send = <Result>(method: string, parameters?: object) => Promise<Result>

/**
 * Makes files of static pages. It has a browser of its own, with nothing of the person's in it: no window need be open. Scripts
 * do not run, and a page reaches neither a network, nor a server or a file of this machine.
 */
export class PagePrinter {
  readonly #options: PrinterOptions
  #browser: Promise<BrowserProcess> | undefined
  #pages = 0
  #rest: NodeJS.Timeout | undefined
  #isDisposed = false

  constructor(options: PrinterOptions) {
    this.#options = options
  }

  /** Answers a PDF file. The page's own rules decide on its size and margins. */
  print(html: string): Promise<Uint8Array> {
    return this.#withPage(async (send, show) => {
      await show(html)
      return send<{ data: string }>('Page.printToPDF', { printBackground: true, preferCSSPageSize: true })
    })
  }

  /** Answers a PNG picture of the top of the page, of exactly this size. */
  capture(html: string, size: { width: number; height: number }): Promise<Uint8Array> {
    return this.#withPage(async (send, show) => {
      await send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })
      await send('Emulation.setScrollbarsHidden', { hidden: true })
      await show(html)
      return send<{ data: string }>('Page.captureScreenshot', { format: 'png' })
    })
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true
    await this.#end()
  }

  async #withPage(
    work: (send: Send, show: (html: string) => Promise<void>) => Promise<{ data: string }>,
  ): Promise<Uint8Array> {
    this.#pages++
    clearTimeout(this.#rest)
    try {
      const browser = await this.#start()
      const page = await browser.open(`about:blank#${randomUUID()}`)
      const stopRefusing = refuseRequests(browser, page)
      const timeout = Promise.withResolvers<never>()
      const timer = setTimeout(() => timeout.reject(new Error('The page took too long.')), MAX_PAGE_MS)
      try {
        const send: Send = (method, parameters) => browser.devTools.send(method, parameters, page.sessionId)
        const working = work(send, (html) => showPage(browser, page, html))
        const { data } = await Promise.race([working, timeout.promise, failAtEnd(browser)])
        return Buffer.from(data, 'base64')
      } finally {
        clearTimeout(timer)
        stopRefusing()
        browser.close(page.targetId)
      }
    } finally {
      this.#pages--
      if (this.#pages === 0) this.#rest = setTimeout(() => void this.#end(), REST_MS).unref()
    }
  }

  #start(): Promise<BrowserProcess> {
    if (this.#isDisposed) throw new Error('The application is closing.')
    if (this.#browser) return this.#browser
    const browser = this.#startAnew()
    this.#browser = browser
    const forget = () => {
      if (this.#browser === browser) this.#browser = undefined
    }
    browser.then(({ ended }) => ended.then(forget), forget)
    return browser
  }

  async #startAnew(): Promise<BrowserProcess> {
    const program = findBrowser()
    if (!program) throw new Error('Chromium, Google Chrome or Microsoft Edge is needed for this. None was found.')
    removeLeftProfiles()
    const profile = mkdtempSync(join(tmpdir(), `${PROFILE_PREFIX}${process.pid}-`))
    const browser = await BrowserProcess.start({
      ...this.#options,
      program,
      profile,
      // Nobody can listen there, so this is a proxy that lets nothing through.
      proxyPort: 0,
      headless: true,
      debuggingPort: undefined,
      windowClass: 'loomdesk',
    })
    void browser.ended.then(() => removeProfile(profile))
    return browser
  }

  async #end(): Promise<void> {
    clearTimeout(this.#rest)
    const ending = this.#browser
    // Requests from now on start another browser.
    this.#browser = undefined
    const browser = await ending?.catch(() => undefined)
    if (!browser) return
    await browser.end()
    removeProfile(browser.profile)
  }
}

/** Refuses all requests of a page, including those to navigate. */
function refuseRequests({ devTools }: BrowserProcess, { sessionId }: PageTarget): () => void {
  return devTools.listen(({ method, params, ...event }) => {
    if (method !== 'Fetch.requestPaused' || event.sessionId !== sessionId) return
    // With another reason, the page would become an error page. This fails when it has gone.
    const refusal = { requestId: params['requestId'], errorReason: 'Aborted' }
    devTools.send('Fetch.failRequest', refusal, sessionId).catch(() => {})
  })
}

/** The text goes into an empty page. From a file, a page could lead to other files. */
async function showPage({ devTools }: BrowserProcess, { targetId, sessionId }: PageTarget, html: string) {
  const send = (method: string, parameters?: object) => devTools.send(method, parameters, sessionId)
  const loaded = Promise.withResolvers<void>()
  const stopListening = devTools.listen((event) => {
    if (event.sessionId === sessionId && event.method === 'Page.loadEventFired') loaded.resolve()
  })
  try {
    await Promise.all([
      send('Page.enable'),
      send('Emulation.setScriptExecutionDisabled', { value: true }),
      send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    ])
    await send('Page.setDocumentContent', { frameId: targetId, html })
    await loaded.promise
    await send('Runtime.evaluate', { expression: 'document.fonts.ready.then(() => {})', awaitPromise: true })
  } finally {
    stopListening()
  }
}

async function failAtEnd({ ended }: BrowserProcess): Promise<never> {
  throw new Error(await ended)
}

/** Removes those of applications that were killed. Their browsers have ended by themselves. */
function removeLeftProfiles(): void {
  for (const name of readdirSync(tmpdir())) {
    if (name.startsWith(PROFILE_PREFIX) && !isRunning(parseInt(name.slice(PROFILE_PREFIX.length)))) {
      removeProfile(join(tmpdir(), name))
    }
  }
}

function isRunning(processId: number): boolean {
  try {
    process.kill(processId, 0)
    return true
  } catch (error) {
    // A process of another user exists as well.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

function removeProfile(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  } catch {
    // The next start tries again, unless the folder is somebody else's.
  }
}
