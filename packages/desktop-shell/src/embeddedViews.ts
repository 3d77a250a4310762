import { EventEmitter } from 'node:events'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { BrowserProcess, type BrowserOptions, type OpenedPage } from './browserProcess.ts'
import type { DevToolsEvent } from './devTools.ts'
import { followDownloads, listDownloads, removeDownload } from './embeddedDownloads.ts'
import { endLeftOver } from './profile.ts'
import { replaceText } from './replaceText.ts'
import type { EmbeddedDownload, EmbeddedRequest, EmbeddedView, EmbeddedViews, ShellLog } from './shell.ts'

interface Needs {
  /** The options of the browser that shows the window. */
  browserOptions: BrowserOptions
  /** The folder for what the pages store. */
  folder: string
  log: ShellLog
  describeWindow(): Promise<WindowTraits>
}

/** What pages are to see as if they stood in the window itself. */
export interface WindowTraits {
  userAgent: string
  /** How many pixels of the screen a pixel of the window measures. */
  density: number
}

/** Each partition is a browser without a window, with a profile of its own. */
export class EmbeddedBrowsers implements EmbeddedViews {
  readonly #needs: Needs
  readonly #partitions = new Map<string, Promise<Partition>>()
  readonly #clearings = new Map<string, Promise<void>>()
  readonly #downloadListeners = new Set<(download: EmbeddedDownload) => void>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  get folder(): string {
    return this.#needs.folder
  }

  async open(partition: string): Promise<EmbeddedView> {
    await this.#clearings.get(partition)
    const running = this.#start(partition)
    try {
      return await (await running).open()
    } catch (error) {
      if (this.#partitions.get(partition) === running) throw error
      // The browser has ended meanwhile, as it may with its last page, or to be cleared.
      await this.#clearings.get(partition)
      return (await this.#start(partition)).open()
    }
  }

  clear(partition: string): Promise<void> {
    const running = this.#clearings.get(partition)
    if (running) return running
    const clearing = this.#clear(partition).finally(() => this.#clearings.delete(partition))
    this.#clearings.set(partition, clearing)
    return clearing
  }

  list(): string[] {
    const { folder } = this.#needs
    return existsSync(folder) ? readdirSync(folder).map(decodeURIComponent) : []
  }

  async watchRequests(partition: string, mayLeave: (request: EmbeddedRequest) => boolean): Promise<void> {
    const running = this.#partitions.get(partition)
    if (!running) throw new Error('There is no page to watch.')
    await (await running).watchRequests(mayLeave)
  }

  onDownload(listener: (download: EmbeddedDownload) => void): () => void {
    this.#downloadListeners.add(listener)
    return () => void this.#downloadListeners.delete(listener)
  }

  listDownloads(partition: string): EmbeddedDownload[] {
    return listDownloads(this.#folderOf(partition)).map((download) => ({ ...download, partition }))
  }

  async dropDownload({ partition, id }: Pick<EmbeddedDownload, 'partition' | 'id'>): Promise<void> {
    const running = await this.#partitions.get(partition)?.catch(() => undefined)
    await running?.cancelDownload(id)
    await removeDownload(this.#folderOf(partition), id)
  }

  async dispose(): Promise<void> {
    await Promise.allSettled([...this.#partitions.values()].map(async (partition) => (await partition).end()))
  }

  /** Starting takes the profile from whoever has it, so all who want the same partition wait for one start. */
  #start(name: string): Promise<Partition> {
    const known = this.#partitions.get(name)
    if (known) return known
    const partition = this.#startAnew(name)
    this.#partitions.set(name, partition)
    const forget = () => {
      if (this.#partitions.get(name) === partition) this.#partitions.delete(name)
    }
    partition.then(({ ended }) => ended.then(forget), forget)
    return partition
  }

  async #startAnew(name: string): Promise<Partition> {
    const { browserOptions, describeWindow } = this.#needs
    const { program, windowClass, crashDumpsDir } = browserOptions
    const options = { program, windowClass, crashDumpsDir, profile: this.#folderOf(name) }
    return Partition.start(options, await describeWindow(), (download) => {
      for (const listener of this.#downloadListeners) listener({ ...download, partition: name })
    })
  }

  async #clear(name: string): Promise<void> {
    const partition = await this.#partitions.get(name)?.catch(() => undefined)
    await partition?.end()
    const folder = this.#folderOf(name)
    if (!existsSync(folder)) return
    // An application that was killed may have left its browser, which would write the folder anew.
    await endLeftOver(folder)
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
  }

  #folderOf(partition: string): string {
    return join(this.#needs.folder, encodeURIComponent(partition))
  }
}

interface StoredCookie {
  session: boolean
}

interface PausedRequest {
  requestId: string
  request: Pick<EmbeddedRequest, 'url' | 'headers'> & { postDataEntries?: { bytes?: string }[] }
}

class Partition {
  readonly #browser: BrowserProcess
  readonly #pages: Pages
  #mayLeave: (request: EmbeddedRequest) => boolean = () => true

  private constructor(browser: BrowserProcess, pages: Pages) {
    this.#browser = browser
    this.#pages = pages
  }

  static async start(
    place: Pick<BrowserOptions, 'program' | 'windowClass' | 'crashDumpsDir' | 'profile'>,
    { userAgent, density }: WindowTraits,
    onDownload: (download: Omit<EmbeddedDownload, 'partition'>) => void,
  ): Promise<Partition> {
    const pages = new Pages(() => partition.#keepCookies())
    const browser = await BrowserProcess.start({
      ...place,
      headless: true,
      debuggingPort: undefined,
      moreArguments: [
        `--user-agent=${userAgent}`,
        `--force-device-scale-factor=${density}`,
        // Both ask in a dialog that is no part of the page, and the page would wait for ever.
        '--disable-blink-features=FedCm,WebAuth',
        // A page goes on while another one is in front of it.
        '--disable-background-timer-throttling',
        '--disable-backgrounding-occluded-windows',
        '--disable-renderer-backgrounding',
      ],
      onPage: (page) => pages.add(page),
    })
    pages.follow(browser)
    void browser.ended.then(() => forgetForms(browser.profile))
    const partition: Partition = new Partition(browser, pages)
    try {
      await partition.#prepare(onDownload)
      return partition
    } catch (error) {
      await browser.end()
      throw error
    }
  }

  get ended(): Promise<string> {
    return this.#browser.ended
  }

  async open(): Promise<EmbeddedView> {
    const { devTools } = this.#browser
    // With its last page, the browser forgets them.
    if (this.#pages.isEmpty) await this.#restoreCookies()
    const page = { url: 'about:blank', newWindow: true }
    const { targetId } = await devTools.send<{ targetId: string }>('Target.createTarget', page)
    return this.#pages.find(targetId)
  }

  async watchRequests(mayLeave: (request: EmbeddedRequest) => boolean): Promise<void> {
    this.#mayLeave = mayLeave
    await this.#browser.devTools.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] })
  }

  async cancelDownload(id: string): Promise<void> {
    // The download may be complete already.
    await this.#browser.devTools.send('Browser.cancelDownload', { guid: id }).catch(() => {})
  }

  async end(): Promise<void> {
    // Without a page, they are kept already, and the browser has forgotten them.
    if (!this.#pages.isEmpty) await this.#keepCookies()
    await this.#browser.end()
  }

  async #prepare(onDownload: (download: Omit<EmbeddedDownload, 'partition'>) => void): Promise<void> {
    const { devTools } = this.#browser
    devTools.listen(({ method, params, sessionId }) => {
      // Requests that a single page has paused are answered by its controller.
      if (method === 'Fetch.requestPaused' && sessionId === undefined) this.#decide(params as unknown as PausedRequest)
      // The browser may crash, and a sign-out has to last as well. With its last page, it has forgotten them.
      if (method === 'Page.loadEventFired' && !this.#pages.isEmpty) void this.#keepCookies()
    })
    await Promise.all([
      // Whatever else pages ask for is refused. A question would be no part of the page, and never be answered.
      devTools.send('Browser.grantPermissions', { permissions: ['clipboardSanitizedWrite'] }),
      followDownloads(this.#browser, onDownload),
      // Nothing matches it. But a page that begins without it could not be watched later.
      devTools.send('Fetch.enable', { patterns: [{ urlPattern: 'none:' }] }),
    ])
  }

  #decide({ requestId, request: { url, headers, postDataEntries = [] } }: PausedRequest): void {
    // The browser does not show a stream, nor the files within a form.
    const isStream = postDataEntries.length > 0 && postDataEntries.every(({ bytes }) => bytes === undefined)
    const body = Buffer.concat(postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')))
    const answer = this.#mayLeave({ url, headers, ...(!isStream && { body }) })
      ? this.#browser.devTools.send('Fetch.continueRequest', { requestId })
      : this.#browser.devTools.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    // The page may have left already.
    answer.catch(() => {})
  }

  /** Saves the session cookies, which would end with the browser. Many sites sign people in with them. */
  async #keepCookies(): Promise<void> {
    try {
      const { cookies } = await this.#browser.devTools.send<{ cookies: StoredCookie[] }>('Storage.getCookies')
      const lasting = cookies.filter(({ session }) => session)
      replaceText(this.#cookieFile, JSON.stringify(lasting), 0o600)
    } catch {
      // The browser has ended already, or the disk is full. The file stays as it was.
    }
  }

  async #restoreCookies(): Promise<void> {
    if (!existsSync(this.#cookieFile)) return
    try {
      const cookies = JSON.parse(readFileSync(this.#cookieFile, 'utf8')) as StoredCookie[]
      await this.#browser.devTools.send('Storage.setCookies', { cookies })
    } catch {
      // Neither does a damaged file keep anybody from browsing.
    }
  }

  get #cookieFile(): string {
    return join(this.#browser.profile, 'session-cookies.json')
  }
}

/** The browser keeps what forms have sent, passwords included, to open its pages anew. Nobody ever asks it for that. */
function forgetForms(profile: string): void {
  try {
    rmSync(join(profile, 'Default', 'Sessions'), { recursive: true, force: true })
  } catch {
    // A process of the browser may still have them open. They go with its next end.
  }
}

/** The open pages of a browser by their `targetId`. */
class Pages {
  readonly #pages = new Map<string, EmbeddedPage>()
  readonly #awaited = new Map<string, (page: EmbeddedPage) => void>()
  readonly #beforeClosing: () => Promise<void>
  #browser: BrowserProcess | undefined

  constructor(beforeClosing: () => Promise<void>) {
    this.#beforeClosing = beforeClosing
  }

  get isEmpty(): boolean {
    return [...this.#pages.values()].every(({ isClosing }) => isClosing)
  }

  follow(browser: BrowserProcess): void {
    this.#browser = browser
    browser.devTools.listen((event) => this.#receive(event))
    void browser.ended.then((reason) => this.#end(reason))
  }

  add({ targetId, sessionId, openerId }: OpenedPage): void {
    const browser = this.#browser
    if (!browser) return
    const page = new EmbeddedPage(browser, { targetId, sessionId }, this.#beforeClosing)
    this.#pages.set(targetId, page)
    this.#awaited.get(targetId)?.(page)
    const opener = openerId === undefined ? undefined : this.#pages.get(openerId)
    // A page without a listener would stay open unseen.
    if (opener && !opener.tellOfOpened(page)) page.close()
  }

  async find(targetId: string): Promise<EmbeddedPage> {
    const known = this.#pages.get(targetId)
    if (known) return known
    const { promise, resolve, reject } = Promise.withResolvers<EmbeddedPage>()
    this.#awaited.set(targetId, resolve)
    void this.#browser?.ended.then((reason) => reject(new Error(reason)))
    try {
      return await promise
    } finally {
      this.#awaited.delete(targetId)
    }
  }

  #end(reason: string): void {
    for (const page of this.#pages.values()) page.end(reason, !page.isClosing)
    this.#pages.clear()
  }

  #receive({ method, params, sessionId }: DevToolsEvent): void {
    if (method === 'Target.targetDestroyed' || method === 'Target.targetCrashed') {
      const id = params['targetId'] as string
      const page = this.#pages.get(id)
      const hasCrashed = method === 'Target.targetCrashed'
      this.#pages.delete(id)
      if (hasCrashed) page?.close()
      page?.end(hasCrashed ? 'The page has crashed.' : 'The page is closed.', hasCrashed)
    } else if (method === 'Target.targetInfoChanged' && sessionId === undefined) {
      const { targetId } = params['targetInfo'] as { targetId: string }
      this.#pages.get(targetId)?.tell({ method, params })
    } else if (sessionId !== undefined) {
      for (const page of this.#pages.values()) page.receive({ method, params, sessionId })
    }
  }
}

interface PageEvents {
  event: [event: DevToolsEvent]
  opened: [page: EmbeddedView]
  closed: [reason: string, hasCrashed: boolean]
}

class EmbeddedPage implements EmbeddedView {
  readonly targetId: string
  readonly sessionId: string
  isClosing = false
  readonly #browser: BrowserProcess
  readonly #beforeClosing: () => Promise<void>
  readonly #events = new EventEmitter<PageEvents>()
  /** Its own DevTools session, and those of its frames that live in processes of their own. */
  readonly #sessions: Set<string>
  readonly #ended = Promise.withResolvers<never>()

  constructor(browser: BrowserProcess, { targetId, sessionId }: OpenedPage, beforeClosing: () => Promise<void>) {
    this.#browser = browser
    this.#beforeClosing = beforeClosing
    this.targetId = targetId
    this.sessionId = sessionId
    this.#sessions = new Set([sessionId])
    this.#ended.promise.catch(() => {})
  }

  send<Result = unknown>(method: string, parameters: object = {}, sessionId = this.sessionId): Promise<Result> {
    // A page that has crashed answers nothing.
    return Promise.race([this.#browser.devTools.send<Result>(method, parameters, sessionId), this.#ended.promise])
  }

  on<Name extends keyof PageEvents>(name: Name, listener: (...details: PageEvents[Name]) => void): () => void {
    this.#events.on(name, listener as never)
    return () => void this.#events.off(name, listener as never)
  }

  close(): void {
    void this.#close()
  }

  async #close(): Promise<void> {
    await this.#beforeClosing()
    this.isClosing = true
    this.#browser.close(this.targetId)
  }

  receive(event: DevToolsEvent): void {
    if (!this.#sessions.has(event.sessionId!)) return
    const frame = event.params['sessionId'] as string
    if (event.method === 'Target.attachedToTarget') this.#sessions.add(frame)
    if (event.method === 'Target.detachedFromTarget') this.#sessions.delete(frame)
    this.tell(event)
  }

  tell(event: DevToolsEvent): void {
    this.#events.emit('event', event)
  }

  tellOfOpened(page: EmbeddedView): boolean {
    return this.#events.emit('opened', page)
  }

  end(reason: string, hasCrashed: boolean): void {
    this.#ended.reject(new Error(reason))
    this.#events.emit('closed', reason, hasCrashed)
  }
}
