import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { DevTools } from './devTools.ts'
import { MAX_SAVING_MS, prepareProfile, rememberOwner } from './profile.ts'

export interface BrowserOptions {
  program: string
  profile: string
  /** The port of the loopback proxy that is the browser's whole network. Without one it reaches what the machine reaches. */
  proxyPort?: number
  headless: boolean
  /** Opens the DevTools on this loopback port as well, for testers. */
  debuggingPort: string | undefined
  /** The name by which the desktop groups the windows. */
  windowClass: string
  crashDumpsDir: string
  /** What this browser is started with besides. */
  moreArguments?: readonly string[]
  /**
   * Takes every page from its beginning, also those that pages open. They wait for `Runtime.runIfWaitingForDebugger`. Without
   * it, nobody but the application opens pages.
   */
  onPage?(page: OpenedPage): void
}

/** One page of the browser, in a window of its own, and the DevTools session that drives it. */
export interface PageTarget {
  targetId: string
  sessionId: string
}

export interface OpenedPage extends PageTarget {
  /** The `targetId` of the page that has opened it. */
  openerId?: string
}

interface TargetInfo {
  type: string
  url: string
  targetId: string
  openerId?: string
}

// The browser opens further windows on its own shortcuts and menus, and when a link is clicked with a modifier key. They are
// closed before anybody sees much of them, except for the developer tools and the pages of a tester.
const toleratedPages = /^(devtools:|about:blank$)/

/** The browser's exit code when another one has the profile. */
const PROFILE_IN_USE = 21
const LAUNCH_ATTEMPTS = 10

/** A running browser whose windows show nothing but their page. It ends with the process that started it. */
export class BrowserProcess {
  readonly devTools: DevTools
  /** Resolves with the reason, in one line, when the browser has ended. */
  readonly ended: Promise<string>
  readonly profile: string
  readonly #child: ChildProcess
  readonly #options: BrowserOptions
  #first: { url: string; page: Promise<PageTarget> } | undefined
  readonly #opening = new Map<string, (target: PageTarget) => void>()

  private constructor(options: BrowserOptions, child: ChildProcess) {
    this.#options = options
    this.#child = child
    this.profile = options.profile
    this.ended = reasonOfEnd(child)
    this.devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable, this.ended)
    this.devTools.listen(({ method, params }) => {
      if (method !== 'Target.attachedToTarget') return
      const { type, targetId, url, openerId } = params['targetInfo'] as TargetInfo
      const opened = this.#opening.get(url)
      if (options.onPage) {
        if (type === 'page') options.onPage({ targetId, sessionId: params['sessionId'] as string, openerId })
      } else if (opened) opened({ targetId, sessionId: params['sessionId'] as string })
      else if (type === 'page' && !toleratedPages.test(url)) this.close(targetId)
    })
  }

  /** Starts the browser, with a window on `url` for whoever opens that address first. */
  static async start(options: BrowserOptions, url?: string): Promise<BrowserProcess> {
    for (let attempt = 1; ; attempt++) {
      const browser = await BrowserProcess.#launch(options, url)
      // That of an application which was killed as it started may take the profile only now, and ends soon.
      if (attempt === LAUNCH_ATTEMPTS || !(await browser.#isRefused())) return browser
      await sleep(attempt * 50)
    }
  }

  static async #launch(options: BrowserOptions, url: string | undefined): Promise<BrowserProcess> {
    await prepareProfile(options.profile)
    const child = spawn(
      options.program,
      [...startArguments(options), url === undefined ? '--no-startup-window' : `--app=${url}`],
      {
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        // Ctrl+C in the terminal is for the application, which closes the browser in order.
        detached: true,
        env: { ...process.env, BREAKPAD_DUMP_LOCATION: options.crashDumpsDir },
      },
    )
    if (child.pid !== undefined) rememberOwner(options.profile, child.pid)
    const browser = new BrowserProcess(options, child)
    if (url === undefined) {
      // This fails when the browser has ended, which callers learn from `ended`.
      await browser.#watchPages().catch(() => {})
      return browser
    }
    const page = browser.#attachTo(url, () => browser.#watchPages())
    // The caller that opens the page gets the failure.
    page.catch(() => {})
    browser.#first = { url, page }
    return browser
  }

  /** Opens a window. */
  open(url: string): Promise<PageTarget> {
    const first = this.#first
    if (first?.url === url) {
      this.#first = undefined
      return first.page
    }
    return this.#attachTo(url, async () => {
      if (this.#options.headless) await this.devTools.send('Target.createTarget', { url, newWindow: true })
      // Only a command line opens a window without tabs and address bar. The running browser takes it over.
      else await run(this.#options.program, [...sharedArguments(this.#options), `--app=${url}`])
    })
  }

  /** Opens an ordinary window that the person does not get to see. */
  openMinimized(url: string): Promise<PageTarget> {
    const window = { newWindow: true, background: true, windowState: 'minimized' }
    return this.#attachTo(url, async () => {
      await this.devTools.send('Target.createTarget', { url, ...window })
    })
  }

  close(targetId: string): void {
    // The page may be closed already.
    this.devTools.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  /** Calls back with what the browser says of a process of its own that has died. It goes on without it, or starts another. */
  onPartDied(listener: (reason: string) => void): void {
    const output = this.#child.stderr
    if (!output) return
    createInterface({ input: output }).on('line', (line) => {
      const [reason] = /(GPU process exited unexpectedly|Network service crashed).*/.exec(line) ?? []
      if (reason !== undefined) listener(reason)
    })
  }

  /** Gives the browser time to save its files, then ends it by force. */
  async end(): Promise<void> {
    this.devTools.send('Browser.close').catch(() => {})
    const force = setTimeout(() => this.#child.kill('SIGKILL'), MAX_SAVING_MS)
    await this.ended
    clearTimeout(force)
  }

  /** Whether it has ended at once, as another browser has its profile. */
  async #isRefused(): Promise<boolean> {
    await this.devTools.send('Browser.getVersion').catch(() => {})
    return this.#child.exitCode === PROFILE_IN_USE
  }

  async #watchPages(): Promise<void> {
    const filter = [{ type: 'page' }]
    const waitForDebuggerOnStart = this.#options.onPage !== undefined
    const attach = { autoAttach: true, waitForDebuggerOnStart, flatten: true, filter }
    await Promise.all([
      this.devTools.send('Target.setAutoAttach', attach),
      this.devTools.send('Target.setDiscoverTargets', { discover: true, filter }),
    ])
  }

  async #attachTo(url: string, open: () => Promise<void>): Promise<PageTarget> {
    const { promise, resolve, reject } = Promise.withResolvers<PageTarget>()
    this.#opening.set(url, resolve)
    void this.ended.then((reason) => reject(new Error(reason)))
    open().catch(reject)
    try {
      return await promise
    } finally {
      this.#opening.delete(url)
    }
  }
}

/** What every launch on the same profile needs. */
function sharedArguments({ profile }: BrowserOptions): string[] {
  // The browser's sandbox refuses to work for root. `--test-type` keeps it from telling so in every window.
  const isRoot = process.getuid?.() === 0
  return [`--user-data-dir=${profile}`, ...(isRoot ? ['--no-sandbox', '--test-type'] : [])]
}

function startArguments(options: BrowserOptions): string[] {
  const { proxyPort, headless, debuggingPort, windowClass, moreArguments = [] } = options
  return [
    ...sharedArguments(options),
    ...(proxyPort === undefined ? [] : proxyArguments(proxyPort)),
    ...moreArguments,
    '--remote-debugging-pipe',
    ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
    ...(headless ? ['--headless', '--screen-info={1920x1080}'] : []),
    `--class=${windowClass}`,
    // Crashes leave a dump, but the reporter, which has a network of its own, sends none.
    '--disable-breakpad',
    '--disable-background-networking',
    '--disable-client-side-phishing-detection',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    // The first looks for screens and speakers in the local network, the second forgets the compiled form of the page's scripts
    // at each start, and the last keeps a process for a page that never comes.
    '--disable-features=MediaRouter,BackgroundResourceFetch,SpareRendererForSitePerProcess',
    // Otherwise every start waits for a process of its own for the network, which is nothing but the application.
    '--enable-features=NetworkServiceInProcess2',
    '--disable-quic',
    '--disable-sync',
    '--no-pings',
    // Whether a page hangs, and what then, is the application's business.
    '--disable-hang-monitor',
    '--hide-crash-restore-bubble',
    '--no-default-browser-check',
    '--no-first-run',
    // The browser's own store for passwords is not used, and would ask for the person's keychain.
    '--password-store=basic',
    '--use-mock-keychain',
  ]
}

function proxyArguments(port: number): string[] {
  return [
    `--proxy-server=127.0.0.1:${port}`,
    // Local addresses go through the proxy as well.
    '--proxy-bypass-list=<-loopback>',
    // Calls between browsers would go past it.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  ]
}

async function run(program: string, parameters: readonly string[]): Promise<void> {
  const child = spawn(program, parameters, { stdio: 'ignore' })
  const [code] = (await once(child, 'exit')) as [number | null]
  if (code !== 0) throw new Error(`The browser did not open another window (exit code ${code}).`)
}

function reasonOfEnd(child: ChildProcess): Promise<string> {
  let output = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => (output = (output + text).slice(-4000)))
  return new Promise((resolve) => {
    child.once('error', (error) => resolve(`The browser could not be started: ${error.message}`))
    child.once('exit', (code, signal) => {
      const tell = () => resolve(`The browser has ended (${signal ?? `exit code ${code}`})${complaintIn(output)}`)
      // The last words may still be on their way, or a process of its own may hold the pipe open.
      child.once('close', tell)
      setTimeout(tell, 200).unref()
    })
  })
}

/** The last error that the browser wrote. Its lines start with a place in its source, in brackets. */
function complaintIn(output: string): string {
  const complaints = [...output.matchAll(/^\[[^\]]*:(?:ERROR|FATAL):[^\]]*\] (.*)$/gm)]
  return complaints.length > 0 ? `: ${complaints.at(-1)?.[1]}` : '.'
}
