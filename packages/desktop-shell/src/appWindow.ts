import { EventEmitter } from 'node:events'
import { pageOrigin } from './address.ts'
import { Bridge } from './bridge.ts'
import type { BrowserProcess, PageTarget } from './browserProcess.ts'
import type { DevToolsEvent } from './devTools.ts'
import { hiddenBrowserScript } from './hiddenBrowser.ts'
import type { PageServer } from './pageServer.ts'
import type { PageStorage } from './pageStorage.ts'
import { PageZoom } from './pageZoom.ts'
import { askInWindow } from './question.ts'
import { savedFiles, saveInBrowser } from './saveInBrowser.ts'
import type {
  PageGone,
  Rectangle,
  SavedFile,
  ShellLog,
  ShellPage,
  ShellQuestion,
  ShellWindow,
  WindowOptions,
} from './shell.ts'
import { WindowPlace } from './windowPlace.ts'

interface AppWindowNeeds {
  browser: BrowserProcess
  server: PageServer
  /** A page that waits for the server's answer. */
  target: PageTarget
  /** Where that page leads. */
  address: string
  storage: PageStorage
  log: ShellLog
  /** Takes saved files unasked where nobody would see the question. */
  unseenFolder: string | undefined
  openExternal(url: string): Promise<void>
}

interface Events {
  'bounds-changed': []
  'render-process-gone': [PageGone]
  closed: []
  loaded: []
  unresponsive: []
}

/** The application's window: a page of the browser with its bridge. */
export class AppWindow implements ShellWindow {
  readonly page: ShellPage
  readonly #needs: AppWindowNeeds
  readonly #options: WindowOptions
  readonly #bridge: Bridge
  readonly #place: WindowPlace
  readonly #zoom: PageZoom
  readonly #events = new EventEmitter<Events>()
  readonly #stopListening: () => void
  #address: string
  #closed = false
  #crashed = false
  /** Whether the page is about to lead elsewhere, or to load again. */
  #isNavigating = false
  #hidesBrowser = false
  #isAsking = false

  /** Gives the waiting page its bridge and its place, then lets it load. */
  static async open(options: WindowOptions, needs: AppWindowNeeds): Promise<AppWindow> {
    const window = new AppWindow(options, needs)
    await Promise.all([
      window.#place.settle(needs.target, options),
      window.#send('Page.addScriptToEvaluateOnNewDocument', { source: window.#bridge.script }),
      window.#send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      window.#watchFrames(needs.target.sessionId),
      allowMicrophone(needs.browser),
    ])
    window.#report(window.#zoom.settle(options.zoom ?? 1))
    needs.server.show({
      source: options.page,
      icon: options.icon,
      acceptBridge: (request, socket, head) => window.#bridge.accept(request, socket, head),
    })
    return window
  }

  private constructor(options: WindowOptions, needs: AppWindowNeeds) {
    const { browser } = needs
    this.#options = options
    this.#needs = needs
    this.#address = needs.address
    this.#bridge = new Bridge({
      ...options,
      storage: needs.storage,
      onHang: () => this.#events.emit('unresponsive'),
      findFile: (name) => this.#findFile(name),
    })
    this.#place = new WindowPlace(browser, () => this.#events.emit('bounds-changed'))
    this.#zoom = new PageZoom(browser)
    this.#stopListening = browser.devTools.listen((event) => this.#receive(event))
    void browser.ended.then((reason) => this.#end(reason))
    this.page = {
      isDestroyed: () => this.#closed,
      reload: () => this.#reload(),
      // The answer is that the page has crashed.
      forceCrash: () => void this.#send('Page.crash').catch(() => {}),
      on: (event, listener) => this.#subscribe(event, listener),
    }
  }

  /** The address of the page, with what the page has added to it. */
  get address(): string {
    return this.#address
  }

  isDestroyed(): boolean {
    return this.#closed
  }
  hasCrashed(): boolean {
    return this.#crashed
  }
  isMaximized(): boolean {
    return this.#place.isMaximized
  }
  bounds(): Rectangle {
    return this.#place.bounds
  }
  normalBounds(): Rectangle {
    return this.#place.normalBounds
  }
  show(): void {
    if (this.#place.isMinimized) this.restore()
    this.focus()
  }
  focus(): void {
    this.#tell('Page.bringToFront')
  }
  restore(): void {
    this.#report(this.#place.change('normal'))
  }
  minimize(): void {
    this.#report(this.#place.change('minimized'))
  }
  maximize(): void {
    this.#report(this.#place.change('maximized'))
  }
  close(): void {
    this.#needs.browser.close(this.#needs.target.targetId)
  }
  setZoom(factor: number): void {
    this.#report(this.#zoom.change(factor))
  }
  send(event: unknown): void {
    this.#bridge.send(event)
  }
  sendPicture(picture: Uint8Array): void {
    this.#bridge.sendPicture(picture)
  }
  saveFile(file: SavedFile): Promise<string | undefined> {
    return saveInBrowser(file, { ...this.#needs, sessionId: this.#needs.target.sessionId })
  }
  ask(question: ShellQuestion): Promise<boolean> {
    return askInWindow(question, {
      server: this.#needs.server,
      startBrowser: async () => this.#needs.browser,
      findSurroundings: async () => this.#place.bounds,
      zoom: this.#zoom.factor,
    })
  }
  on(event: 'closed' | 'unresponsive' | 'bounds-changed', listener: () => void): () => void {
    return this.#subscribe(event, listener)
  }

  /** Lets the next start open the window where this one stood. The browser must have ended. */
  rememberPlace(): void {
    try {
      this.#place.remember()
    } catch (error) {
      this.#needs.log.warn({ err: error }, "The window's place was not kept")
    }
  }

  #subscribe(event: keyof Events, listener: (details: PageGone) => void): () => void {
    this.#events.on(event, listener)
    return () => void this.#events.off(event, listener)
  }

  #send(method: string, parameters?: object): Promise<unknown> {
    return this.#needs.browser.devTools.send(method, parameters, this.#needs.target.sessionId)
  }

  #tell(method: string, parameters?: object): void {
    this.#report(this.#send(method, parameters))
  }

  async #findFile(name: string): Promise<string> {
    const { devTools } = this.#needs.browser
    const { sessionId } = this.#needs.target
    const expression = `globalThis[${JSON.stringify(name)}]`
    const { result } = await devTools.send<{ result: { objectId?: string } }>(
      'Runtime.evaluate',
      { expression },
      sessionId,
    )
    const { path } = await devTools.send<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId }, sessionId)
    this.#tell('Runtime.releaseObject', { objectId: result.objectId })
    return path
  }

  /** Wishes of the application are not waited for. A window that closes meanwhile is no failure. */
  #report(wish: Promise<unknown>): void {
    wish.catch((error: unknown) => {
      if (!this.#closed) this.#needs.log.warn({ err: error }, 'The window did not follow')
    })
  }

  #receive({ method, params, sessionId }: DevToolsEvent): void {
    const { targetId } = this.#needs.target
    const isOwnPage = params['targetId'] === targetId
    const isOwnFrame = params['frameId'] === targetId
    switch (method) {
      // Neither opens another window. Where the link leads is decided all the same.
      case 'Page.windowOpen':
        this.#mayShow(params['url'] as string)
        break
      case 'Page.frameRequestedNavigation':
        if ((params['disposition'] as string).startsWith('new')) this.#mayShow(params['url'] as string)
        break
      case 'Fetch.requestPaused':
        this.#decideRequest(params as unknown as PausedRequest)
        break
      case 'Page.frameScheduledNavigation':
      case 'Page.frameStartedLoading':
        if (isOwnFrame) this.#isNavigating = true
        break
      case 'Page.frameClearedScheduledNavigation':
      case 'Page.frameStoppedLoading':
        if (isOwnFrame) this.#isNavigating = false
        break
      case 'Page.navigatedWithinDocument':
        if (isOwnFrame) this.#address = params['url'] as string
        break
      case 'Page.javascriptDialogOpening':
        if (params['type'] === 'beforeunload') this.#decideLeaving()
        break
      case 'Page.loadEventFired':
        this.#events.emit('loaded')
        // The first page has no time to lose. Later ones have the script from the start.
        if (!this.#hidesBrowser) this.#report(this.#hideBrowser(this.#needs.target.sessionId))
        this.#hidesBrowser = true
        // The browser lets nobody ask for a page that the person has not touched yet.
        if (this.#options.confirmClose) this.#tell('Runtime.evaluate', { expression: '0', userGesture: true })
        break
      case 'Target.attachedToTarget':
        // The browser itself reports pages, the page reports its frames.
        if (sessionId) {
          const frame = params['sessionId'] as string
          Promise.all([this.#watchFrames(frame), this.#hideBrowser(frame)]).catch(() => {})
        }
        break
      case 'Target.targetCrashed':
        if (isOwnPage) this.#events.emit('render-process-gone', describeCrash(params as unknown as TargetCrash))
        break
      case 'Target.targetDestroyed':
        if (isOwnPage) this.#end()
        break
    }
  }

  /** Frames may live in processes of their own, and their links want new windows as well. */
  async #watchFrames(sessionId: string): Promise<void> {
    const { devTools } = this.#needs.browser
    const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
    await Promise.all([
      devTools.send('Page.enable', {}, sessionId),
      devTools.send('Target.setAutoAttach', attach, sessionId),
    ])
  }

  #hideBrowser(sessionId: string): Promise<unknown> {
    return this.#needs.browser.devTools.send('Page.addScriptToEvaluateOnNewDocument', hiddenBrowserScript, sessionId)
  }

  /** Whether the window may show an address. What belongs outside is opened there. */
  #mayShow(url: string): boolean {
    if (url.startsWith(`${pageOrigin}/`)) {
      const { pathname } = new URL(url)
      return /^\/(index\.html)?$/.test(pathname) || pathname.startsWith(savedFiles)
    }
    const decision = this.#options.decideNavigation(url)
    if (decision.action === 'allow') return true
    if (decision.openExternal) this.#report(this.#needs.openExternal(decision.url))
    return false
  }

  #decideRequest({ requestId, request, frameId }: PausedRequest): void {
    const isMainFrame = frameId === this.#needs.target.targetId
    this.#report(
      !isMainFrame || this.#mayShow(request.url)
        ? this.#send('Fetch.continueRequest', { requestId })
        : // The page stays as it is.
          this.#send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }),
    )
  }

  /** The page waits for the answer. A page that leads elsewhere or loads again may leave, a window that closes has to ask. */
  #decideLeaving(): void {
    const mayLeave = this.#isNavigating
    this.#tell('Page.handleJavaScriptDialog', { accept: mayLeave })
    if (!mayLeave) void this.#askToClose()
  }

  async #askToClose(): Promise<void> {
    if (this.#isAsking) return
    this.#isAsking = true
    try {
      if (await this.#options.confirmClose?.()) this.close()
    } catch (error) {
      this.#needs.log.warn({ err: error }, 'The window closes without a question, which could not be asked')
      this.close()
    } finally {
      this.#isAsking = false
    }
  }

  #reload(): Promise<void> {
    return new Promise((resolve, reject) => {
      const settle = (error?: unknown) => {
        for (const end of subscriptions) end()
        if (error) reject(error)
        else resolve()
      }
      const subscriptions = [
        this.#subscribe('loaded', () => settle()),
        this.#subscribe('render-process-gone', () => settle(new Error('The page crashed while it was loading.'))),
        this.#subscribe('closed', () => settle(new Error('The window was closed.'))),
      ]
      this.#send('Page.reload').catch(settle)
    })
  }

  #end(crash?: string): void {
    if (this.#closed) return
    // A window that is closed goes before its browser.
    if (crash) this.#needs.log.error({ reason: crash }, 'The browser has ended under its window')
    this.#closed = true
    this.#crashed = crash !== undefined
    this.#stopListening()
    this.#place.leave()
    void this.#bridge.close().then(() => this.#events.emit('closed'))
  }
}

/** Grants the page the microphone. The person agrees by pressing its button, and the browser would ask once more. */
function allowMicrophone({ devTools }: BrowserProcess): Promise<unknown> {
  // Without the origin, every page that the browser ever shows could listen.
  return devTools.send('Browser.setPermission', {
    permission: { name: 'microphone' },
    setting: 'granted',
    origin: pageOrigin,
  })
}

interface PausedRequest {
  requestId: string
  frameId: string
  request: { url: string }
}

interface TargetCrash {
  status: string
  errorCode: number
}

function describeCrash({ status, errorCode }: TargetCrash): PageGone {
  const reason = status === 'normal' ? 'clean-exit' : status.includes('killed') ? 'killed' : 'crashed'
  return { reason, exitCode: errorCode }
}
