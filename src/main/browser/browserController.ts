import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { EmbeddedView } from '@loomdesk/desktop-shell'
import { formatError, withTimeout } from '@loomdesk/engine-shared'
import { localizedError, localizedText } from '@loomdesk/ipc'
import type { PageDialog, PageSize } from '@loomdesk/ipc/areas/browser'
import { isNetworkDisconnectError, loadFailure } from './networkErrors.ts'
import { OWN_WORLD, PageFrames, type PageNode } from './pageFrames.ts'
import {
  chooseOption,
  type CopiedContent,
  focusField,
  prepareTyping,
  readClipboard,
  setValue,
  watchCopying,
  watchTitle,
} from './pageScripts.ts'
import { type Credentials, type SignInRequest, SignIns } from './signIns.ts'
import type { TabProtection } from './tabProtection.ts'
import { validateUrlSsrf } from './urlCheck.ts'

export const DEFAULT_BROWSER_VIEWPORT: PageSize = { width: 1280, height: 800 }
const BROWSER_NAVIGATION_TIMEOUT_MS = 30_000
const BROWSER_NAVIGATION_RETRY_DELAYS_MS: readonly number[] = [1000, 2000, 3000, 4000, 5000]
/** What a page still loads then is left out of its outline. */
const FRAMES_MS = 3000
/** How long a page may take to answer. After that, one of its scripts may have no end. */
const BUSY_MS = 5000
/** How long a page may take to end a script. */
const ENDING_MS = 2000
const BROWSER_SCREENSHOT_TIMEOUT_MS = 30_000
const PICK_TIMEOUT_MS = 120_000
/** The most entries that are kept, the newest ones. Pages can log without end. */
const MAX_ENTRIES = 500
const MAX_ENTRY_LENGTH = 4000
const MAX_TITLE_LENGTH = 300

export interface PageState {
  url: string
  title: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
}

export interface ControllerNeeds {
  /** Whether the person sees the page now, and can answer it. */
  isInView(): boolean
  /** The page has changed its state, or asks something. */
  onChange(): void
  /** The page lets the person choose files. */
  onFileChooser(isMultiple: boolean): void
  /** The person has copied something, or a button of the page has for them. */
  onCopied(): void
}

interface NavigateOptions {
  retryDelaysMs?: readonly number[]
  signal?: AbortSignal
}

/**
 * Nothing reaches the page any more: its script got into a loop without end while the next page was on its way. The tab
 * can only be closed.
 */
export class HungPageError extends Error {
  override readonly name = 'HungPageError'
}

/** Drives one page: reads it as an outline, clicks, types, and listens to it. It works whether or not anybody sees the page. */
export class BrowserController {
  readonly view: EmbeddedView
  readonly frames: PageFrames
  readonly protection: TabProtection
  /** Whose step the page follows. What an agent's step loads is checked, wherever it leads. */
  driver: 'agent' | 'person' = 'person'
  /** Set while a paste goes through the page's clipboard, which must not count as a copy by the page. */
  isPasting = false
  readonly #needs: ControllerNeeds
  readonly #signIns: SignIns
  readonly #prepared: Promise<unknown>
  readonly #console: string[] = []
  readonly #network: string[] = []
  #viewport = DEFAULT_BROWSER_VIEWPORT
  #state: PageState = { url: '', title: '', loading: false, canGoBack: false, canGoForward: false }
  /** The title that the page itself has told. The history learns of it later. */
  #ownTitle: string | undefined
  #dialog: PageDialog | undefined
  /** Fails when the page begins to wait for the person. */
  #awake = Promise.withResolvers<never>()
  #isWaiting = false
  /** The documents of which all is there but pictures and the like, by the browser's id for their load. */
  readonly #readyDocuments = new Set<string>()
  /**
   * The documents that are not ready yet. One that at once leads elsewhere never is: it counts as ready with the one
   * after it.
   */
  #openDocuments: string[] = []
  #refusal: string | undefined
  /** Counts the navigations that people and agents have begun. A later one ends the wait for an earlier one. */
  #leads = 0
  /** The field for which the person chooses files, with its session. */
  #fileField: { backendNodeId: number; sessionId: string } | undefined
  #pick: ((node: PageNode | undefined) => void) | undefined
  /** The addresses of the open WebSockets. */
  readonly #sockets = new Map<string, string>()

  constructor(view: EmbeddedView, needs: ControllerNeeds, protection: TabProtection) {
    this.view = view
    this.protection = protection
    this.#needs = needs
    this.#signIns = new SignIns(view)
    this.#awake.promise.catch(() => {})
    this.frames = new PageFrames(view, (sessionId) => void this.#prepareSession(sessionId))
    view.on('event', ({ method, params, sessionId = '' }) => this.#receive(method, params, sessionId))
    view.on('closed', () => this.cancelPickElement())
    this.#prepared = this.#prepare()
    this.#prepared.catch(() => {})
  }

  get state(): PageState {
    const { url, title, ...others } = this.#state
    // The person goes on from the address, in which their name may stand.
    const { watch } = this.protection
    return { ...others, url: watch.redact(url), title: watch.redact(title).slice(0, MAX_TITLE_LENGTH) }
  }
  get viewport(): PageSize {
    return this.#viewport
  }
  /** Whether the person points at something. */
  get isPicking(): boolean {
    return this.#pick !== undefined
  }
  get dialog(): PageDialog | undefined {
    return this.#dialog && { ...this.#dialog, message: this.protection.watch.redact(this.#dialog.message) }
  }

  /** The site whose page the tab shows, for what is entered only there. */
  async currentHttpsOrigin(): Promise<string> {
    const { currentIndex, entries } = await this.#readHistory()
    const { protocol, username, password, origin } = new URL(entries[currentIndex]?.url ?? '')
    if (protocol !== 'https:' || username || password) {
      throw localizedError(
        'La caja fuerte requiere una página HTTPS sin credenciales en la URL',
        'browserFailure.insecure',
      )
    }
    return origin
  }
  /** Who asks the person for a name and a password. */
  get signInOrigin(): string | undefined {
    return this.#signIns.origin
  }

  async setViewport(width: number, height: number): Promise<void> {
    if (!(width > 0 && height > 0 && Number.isFinite(width + height))) {
      throw new Error(`Tamaño de viewport inválido: ${width}x${height} (ancho y alto deben ser > 0)`)
    }
    this.#viewport = { width: Math.round(width), height: Math.round(height) }
    await this.#ensureReady()
  }

  /** Resolves once the page can be read. Pictures and the like may still come. */
  async navigate(
    url: string,
    { retryDelaysMs = BROWSER_NAVIGATION_RETRY_DELAYS_MS, signal }: NavigateOptions = {},
  ): Promise<void> {
    const requireLast = this.#beginLeading()
    const hasWaited = await this.#endBusyScript()
    for (let retries = 0; ; retries++) {
      try {
        if (hasWaited || retries > 0) requireLast()
        await this.#whileAwake(() => this.#load(url, signal))
        return
      } catch (error) {
        signal?.throwIfAborted()
        const message = this.protection.redact(formatError(error))
        const isDisconnected = isNetworkDisconnectError(error)
        const delay = retryDelaysMs[retries]
        if (!isDisconnected) throw new Error(`Error al navegar a ${url}: ${message}`, { cause: error })
        if (delay === undefined) {
          const tries = retries > 0 ? ` tras ${retries} reintentos` : ''
          throw new Error(`Error de desconexión al navegar a ${url}${tries}: ${message}`, { cause: error })
        }
        await sleep(delay, undefined, { signal })
      }
    }
  }

  /** Shows a site as its server has it now, whatever workers and the browser have kept. Nobody is signed out by that. */
  async forgetCopies(origin: string): Promise<void> {
    await this.#prepared
    await this.view.send('Storage.clearDataForOrigin', { origin, storageTypes: 'service_workers,cache_storage' })
    // To clear the cache can take seconds.
    await this.view.send('Network.setCacheDisabled', { cacheDisabled: true })
  }

  readPage(): Promise<{ yaml: string; refCount: number }> {
    return this.#whileAwake(async () => {
      await this.#waitForFrames()
      const { yaml, refCount } = await this.frames.read()
      this.protection.requireNoEntry()
      const warnings = this.protection.takeWarnings().map((warning) => `# ${warning}\n`)
      return { yaml: warnings.join('') + this.protection.redact(yaml), refCount }
    })
  }

  click(ref: string, signal?: AbortSignal): Promise<void> {
    return this.#whileAwake(() => this.clickNow(ref, signal))
  }

  /** Replaces what stands in a field. A line feed at the end presses Enter in a field of one line. */
  type(ref: string, text: string, signal?: AbortSignal): Promise<void> {
    return this.#whileAwake(async () => {
      const node = this.frames.requireNode(ref)
      const { backendNodeId, sessionId } = node
      const requireWanted = this.#followStep(signal)
      await this.view.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }, sessionId).catch(() => {})
      requireWanted()
      const kind = await this.frames.call(node, prepareTyping)
      requireWanted()
      if (kind === 'value') {
        await this.frames.call(node, setValue, text.trim())
        return
      }
      const isSent = kind === 'line' && text.endsWith('\n')
      const line = isSent ? text.replace(/\r?\n$/, '') : text
      if (line === '' && kind !== 'other') await this.#pressKey('Backspace', 8)
      else await this.view.send('Input.insertText', { text: line }, sessionId)
      if (isSent) await this.#pressKey('Enter', 13, '\r')
    })
  }

  /** Enters a secret. Until that is done, nobody else uses the page. */
  whileEntering<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#unlessAsleep(() => this.protection.whileEntering(work))
  }

  /** Clicks also while a secret is being entered. */
  async clickNow(ref: string, signal?: AbortSignal): Promise<void> {
    const node = this.frames.requireNode(ref)
    const requireWanted = this.#followStep(signal)
    // Answered as soon as the page has time.
    await this.view.send('Runtime.evaluate', { expression: '0' }, node.sessionId)
    requireWanted()
    if (await this.frames.call(node, chooseOption)) return
    const place = { ...(await this.frames.reach(node, ref)), button: 'left', clickCount: 1 }
    await this.view.send('Input.dispatchMouseEvent', { ...place, type: 'mouseMoved', button: 'none' })
    requireWanted()
    await this.view.send('Input.dispatchMouseEvent', { ...place, type: 'mousePressed' })
    await this.view.send('Input.dispatchMouseEvent', { ...place, type: 'mouseReleased' })
  }

  /** Sends the form of a field. */
  async pressEnter(field: PageNode): Promise<void> {
    await this.frames.call(field, focusField)
    await this.#pressKey('Enter', 13, '\r')
  }

  readConsole(): { entries: string[] } {
    this.protection.requireUnprotected()
    return { entries: this.#console.splice(0).map((entry) => this.protection.redact(entry)) }
  }

  readNetwork(): { entries: string[] } {
    this.protection.requireUnprotected()
    return { entries: this.#network.splice(0).map((entry) => this.protection.redact(entry)) }
  }

  /** Lets the person point at something in the page. */
  async pickElement(timeoutMs = PICK_TIMEOUT_MS): Promise<{ ref: string; description: string } | null> {
    if (this.#pick)
      throw localizedError('Ya hay una selección de elemento en marcha en esta pestaña', 'browserFailure.picking')
    const { promise, resolve } = Promise.withResolvers<PageNode | undefined>()
    this.#pick = resolve
    const timer = setTimeout(() => resolve(undefined), timeoutMs)
    const highlightConfig = {
      showInfo: true,
      contentColor: { r: 111, g: 168, b: 220, a: 0.35 },
      borderColor: { r: 59, g: 130, b: 246, a: 0.9 },
    }
    try {
      await this.#whileAwake(() => this.#inspect({ mode: 'searchForNode', highlightConfig }))
      const node = await promise
      if (!node) return null
      const { backendNodeId, sessionId } = node
      const found = await this.view.send<{ node: DescribedNode }>('DOM.describeNode', { backendNodeId }, sessionId)
      const description = this.protection.redact(describirNodo(found.node))
      return { ref: this.frames.nameNode(node, 'pick'), description }
    } finally {
      clearTimeout(timer)
      this.#pick = undefined
      await this.#inspect({ mode: 'none', highlightConfig }).catch(() => {})
    }
  }

  cancelPickElement(): void {
    this.#pick?.(undefined)
  }

  /** Takes a picture with one pixel for each of the page's, however dense the screen is. */
  screenshot(): Promise<{ pngBase64: string }> {
    return this.#whileAwake(async () => {
      this.protection.requireUnprotected()
      const { data } = await withTimeout(
        this.view.send<{ data?: string }>('Page.captureScreenshot', { format: 'png' }),
        BROWSER_SCREENSHOT_TIMEOUT_MS,
        localizedText(
          'El navegador no pudo pintar la captura en 30 segundos. Abre su pestaña en el panel y vuelve a intentarlo.',
          'browserFailure.noPicture',
        ),
      )
      if (!data) throw localizedError('No se pudo capturar la foto de la página', 'browserFailure.noPicture')
      this.protection.requireUnprotected('Captura bloqueada en pestaña protegida')
      // Another tab of the session may have entered the password that this page shows.
      if (this.protection.watch.isNeeded) this.protection.requireHidden((await this.frames.read()).yaml)
      return { pngBase64: await shrink(data, this.#viewport.width) }
    })
  }

  goBack(): Promise<void> {
    return this.#step(-1)
  }

  goForward(): Promise<void> {
    return this.#step(1)
  }

  async reload(): Promise<void> {
    this.#beginLeading()
    await this.#endBusyScript()
    await this.#whileAwake(() => this.view.send('Page.reload'))
  }

  async answerDialog(accept: boolean, promptText?: string): Promise<void> {
    if (!this.#dialog) return
    // The page may ask the next thing before this has its answer.
    this.#dialog = undefined
    await this.view.send('Page.handleJavaScriptDialog', { accept, promptText })
    this.#followQuestions()
  }

  /**
   * Answers who has asked for a name and a password. Without credentials, the server decides what strangers get to see.
   */
  signIn(origin: string, credentials: Credentials | undefined): void {
    this.#signIns.answer(origin, credentials)
    this.#followQuestions()
  }

  async readCopied(): Promise<CopiedContent> {
    const { origin } = new URL(this.#state.url)
    const set = (setting: 'granted' | 'denied') =>
      this.view.send('Browser.setPermission', { origin, permission: { name: 'clipboard-read' }, setting })
    await set('granted')
    try {
      return await this.frames.evaluate(readClipboard)
    } finally {
      await set('denied')
    }
  }

  async chooseFiles(files: readonly string[]): Promise<void> {
    if (!this.#fileField) throw new Error('The page takes no files any more.')
    const { backendNodeId, sessionId } = this.#fileField
    this.#fileField = undefined
    await this.view.send('DOM.setFileInputFiles', { files, backendNodeId }, sessionId)
  }

  /** The person leads the page elsewhere, whatever it asks them. Before it goes, it may ask whether they want to leave it. */
  async takeOver(): Promise<void> {
    this.driver = 'person'
    this.#refuseSignIns()
    // The dialog may have closed by itself.
    await this.answerDialog(false).catch(() => {})
  }

  /** Ends what waits for the person, as nobody sees the page any more. */
  leaveView(): void {
    this.cancelPickElement()
    if (this.#dialog) void this.#answerAlone(this.#dialog)
    this.#refuseSignIns()
  }

  dispose(): void {
    this.cancelPickElement()
    this.view.close()
  }

  async #prepare(): Promise<void> {
    const { sessionId } = this.view
    await Promise.all([
      this.#applyViewport(),
      this.view.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      // Otherwise a page behind another one stands still.
      this.view.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      this.view.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      this.view.send('Runtime.addBinding', { name: 'tellTitle', executionContextName: OWN_WORLD }),
      this.view.send('Runtime.addBinding', { name: 'tellCopied', executionContextName: OWN_WORLD }),
      this.view.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${watchTitle.toString()})(); (${watchCopying.toString()})()`,
        worldName: OWN_WORLD,
      }),
      this.#prepareSession(sessionId),
    ])
  }

  /** Prepares a DevTools session, of the page or of a frame of another site. Each waits until this is done. */
  async #prepareSession(sessionId: string): Promise<void> {
    const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }
    const commands: [string, object?][] = [
      ['Page.enable'],
      ['DOM.enable'],
      ['Runtime.enable'],
      ['Log.enable'],
      ['Network.enable'],
      ['Overlay.enable'],
      // All requests: one that nobody answers when it asks for a password opens a dialog that nobody sees, and the page
      // takes no input any more.
      ['Fetch.enable', { handleAuthRequests: true }],
      ['Target.setAutoAttach', attach],
      ['Runtime.runIfWaitingForDebugger'],
    ]
    // Workers know only some of them.
    await Promise.allSettled(commands.map(([method, parameters]) => this.view.send(method, parameters, sessionId)))
  }

  async #ensureReady(): Promise<void> {
    await this.#prepared
    // Behind a page that it has opened, a page stands still and has no picture.
    await this.view.send('Page.bringToFront')
    // A page in another process may have lost it.
    await this.#applyViewport()
  }

  async #applyViewport(): Promise<void> {
    // A factor of 0 is that of the screen.
    const size = { ...this.#viewport, deviceScaleFactor: 0, mobile: false }
    await this.view.send('Emulation.setDeviceMetricsOverride', size)
  }

  async #whileAwake<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#unlessAsleep(async () => {
      this.protection.requireNoEntry()
      await this.#ensureReady()
      return work()
    })
  }

  /** Fails once the page asks the person something, as it answers nobody until it has its answer. */
  async #unlessAsleep<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      // Begun now, it would be done after the answer, when its caller has long heard that it failed.
      if (this.#isWaiting) await this.#awake.promise
      return await Promise.race([this.#awake.promise, work()])
    } catch (error) {
      throw this.protection.redactError(error)
    }
  }

  /**
   * Answers a check for the moment in which a step takes effect, as a busy page may let it wait long. It fails once the agent is
   * stopped, or the page has asked the person something: whoever has heard that a step failed may repeat it.
   */
  #followStep(signal: AbortSignal | undefined): () => void {
    const awake = this.#awake
    return () => {
      signal?.throwIfAborted()
      if (this.#isWaiting || this.#awake !== awake)
        throw new Error('The page has asked the person something meanwhile.')
    }
  }

  async #load(url: string, signal: AbortSignal | undefined): Promise<void> {
    this.#refusal = undefined
    const stopped = Promise.withResolvers<never>()
    const stop = () => stopped.reject(signal?.reason)
    signal?.addEventListener('abort', stop)
    const ended = new AbortController()
    const load = async () => {
      const answer = await this.view.send<NavigationAnswer>('Page.navigate', { url })
      if (this.#refusal !== undefined) throw new Error(this.#refusal)
      // The browser has a file for the person now, and the page stays.
      if (answer.isDownload) return
      if (answer.errorText) throw loadFailure(answer.errorText)
      // None for another place in the same page.
      if (answer.loaderId !== undefined) await this.#waitForDocument(answer.loaderId, ended.signal)
      // The page may have redirected to an address that agents may not open.
      if (this.#refusal !== undefined) throw new Error(this.#refusal)
    }
    try {
      await withTimeout(
        Promise.race([load(), stopped.promise, this.#awake.promise]),
        BROWSER_NAVIGATION_TIMEOUT_MS,
        localizedText(
          `Tiempo de espera agotado al conectar (${BROWSER_NAVIGATION_TIMEOUT_MS / 1000}s): comprueba la conexión de red.`,
          'browserFailure.timeout',
        ),
      )
    } catch (error) {
      // A page that waits for the person goes on loading after their answer.
      if (!this.#isWaiting) this.view.send('Page.stopLoading').catch(() => {})
      throw error
    } finally {
      signal?.removeEventListener('abort', stop)
      ended.abort()
    }
  }

  /** Pictures, fonts and the like are not waited for. */
  #waitForDocument(loaderId: string, ended: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const check = () => {
        if (!this.#readyDocuments.has(loaderId)) return
        stop()
        resolve()
      }
      const stop = this.view.on('event', check)
      ended.addEventListener('abort', stop, { once: true })
      check()
    })
  }

  /** Answers a check that fails once somebody leads the page elsewhere: a load that had to wait must not replace theirs. */
  #beginLeading(): () => void {
    const lead = ++this.#leads
    return () => {
      if (lead !== this.#leads) throw new Error('Somebody has led the page elsewhere meanwhile.')
    }
  }

  /**
   * Ends a script that seems to have no end, as it would hold up the next page of its site, too. Answers whether there
   * was one.
   */
  async #endBusyScript(): Promise<boolean> {
    // A page that is still to begin answers nothing either.
    await this.#prepared.catch(() => {})
    if (this.#isWaiting) return false
    if (await answersWithin(BUSY_MS, this.view.send('Runtime.evaluate', { expression: '0' }))) return false
    if (await answersWithin(ENDING_MS, this.view.send('Runtime.terminateExecution'))) return true
    throw new HungPageError('The page hangs. Close its tab, and open another one.')
  }

  /** Frames, and what scripts build, come after the document. */
  async #waitForFrames(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const check = () => {
      if (!this.#state.loading) resolve()
    }
    const stop = this.view.on('event', check)
    check()
    await withTimeout(promise, FRAMES_MS, 'The page still loads.').catch(() => {})
    stop()
  }

  async #step(distance: 1 | -1): Promise<void> {
    this.#beginLeading()
    await this.#endBusyScript()
    await this.#whileAwake(async () => {
      const { currentIndex, entries } = await this.#readHistory()
      const entry = entries[currentIndex + distance]
      if (entry) await this.view.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    })
  }

  #readHistory(): Promise<PageHistory> {
    return this.view.send<PageHistory>('Page.getNavigationHistory')
  }

  async #inspect(mode: object): Promise<void> {
    const answers = this.frames.sessions.map((sessionId) => this.view.send('Overlay.setInspectMode', mode, sessionId))
    await Promise.all(answers)
  }

  async #pressKey(key: string, windowsVirtualKeyCode: number, text?: string): Promise<void> {
    const press = { key, code: key, windowsVirtualKeyCode }
    await this.view.send('Input.dispatchKeyEvent', { ...press, type: text ? 'keyDown' : 'rawKeyDown', text })
    await this.view.send('Input.dispatchKeyEvent', { ...press, type: 'keyUp' })
  }

  #receive(method: string, params: Record<string, unknown>, sessionId: string): void {
    const isMainFrame = params['frameId'] === this.view.targetId
    switch (method) {
      case 'Runtime.consoleAPICalled': {
        const { type, args } = params as unknown as { type: string; args: RemoteValue[] }
        note(this.#console, `[${type}] ${args.map(describeValue).join(' ')}`)
        break
      }
      case 'Runtime.bindingCalled':
        if (params['name'] === 'tellCopied') {
          // An agent may not change what the person pastes next.
          if (this.driver === 'person' && !this.isPasting && this.#needs.isInView()) this.#needs.onCopied()
          break
        }
        this.#ownTitle = params['payload'] as string
        this.#change({ title: this.#ownTitle })
        break
      case 'Page.frameNavigated':
        if ((params['frame'] as { id: string }).id === this.view.targetId) this.#ownTitle = undefined
        break
      case 'Runtime.exceptionThrown': {
        const { exceptionDetails } = params as { exceptionDetails: { text: string; exception?: RemoteValue } }
        note(this.#console, `[error] ${exceptionDetails.exception?.description ?? exceptionDetails.text}`)
        break
      }
      case 'Log.entryAdded': {
        const { source, level, text, url } = (params as { entry: Record<string, string> }).entry
        if (source === 'network') note(this.#console, `[${level}] ${text} ${withoutSecrets(url ?? '')}`.trim())
        break
      }
      case 'Network.requestWillBeSent': {
        const { request } = params as { request: { method: string; url: string } }
        // A picture within the page leads to no server, and its text is as long as the picture.
        if (!request.url.startsWith('data:')) note(this.#network, `${request.method} ${withoutSecrets(request.url)}`)
        break
      }
      case 'Network.webSocketCreated':
        this.#sockets.set(params['requestId'] as string, params['url'] as string)
        this.protection.watch.noteMessage(params['url'] as string)
        break
      case 'Network.webSocketClosed':
        this.#sockets.delete(params['requestId'] as string)
        break
      case 'Network.webSocketFrameSent': {
        const { opcode, payloadData } = params['response'] as { opcode: number; payloadData: string }
        const url = this.#sockets.get(params['requestId'] as string)
        const message = Buffer.from(payloadData, opcode === 1 ? 'utf8' : 'base64')
        if (url !== undefined) this.protection.watch.noteMessage(url, message)
        break
      }
      case 'Fetch.requestPaused':
        this.#decideRequest(params as unknown as PausedRequest, sessionId)
        break
      case 'Fetch.authRequired':
        this.#askToSignIn({ ...(params as unknown as SignInRequest), sessionId })
        break
      case 'Overlay.inspectNodeRequested': {
        const backendNodeId = params['backendNodeId'] as number
        this.frames.locate(sessionId, backendNodeId).then(
          (node) => this.#pick?.(node),
          () => this.#pick?.(undefined),
        )
        break
      }
      case 'Page.fileChooserOpened':
        this.#fileField = { backendNodeId: params['backendNodeId'] as number, sessionId }
        if (this.#needs.isInView()) this.#needs.onFileChooser(params['mode'] === 'selectMultiple')
        break
      case 'Page.lifecycleEvent':
        if (!isMainFrame) break
        if (params['name'] === 'init') this.#openDocuments.push(params['loaderId'] as string)
        if (!/^(DOMContentLoaded|load)$/.test(params['name'] as string)) break
        this.#closeDocuments()
        void this.#followHistory()
        break
      case 'Page.frameStartedLoading':
        if (isMainFrame) this.#change({ loading: true })
        break
      case 'Page.frameStoppedLoading':
        if (!isMainFrame) break
        this.#closeDocuments()
        this.#change({ loading: false })
        break
      case 'Target.targetInfoChanged':
      case 'Page.navigatedWithinDocument':
        void this.#followHistory()
        break
      case 'Page.javascriptDialogOpening':
        this.#open(params as unknown as PageDialog)
        break
      case 'Page.javascriptDialogClosed':
        this.#dialog = undefined
        this.#followQuestions()
        break
    }
  }

  /** What an agent's step leads to is checked, also where a redirect or a frame leads on. The person may go anywhere. */
  #decideRequest({ requestId, request, frameId, resourceType }: PausedRequest, sessionId: string): void {
    const isDocument = resourceType === 'Document'
    // A new document ends the sign-in question of the old one.
    if (isDocument && frameId === this.view.targetId) this.#refuseSignIns()
    // What these hold has come from a page that was checked.
    const isInner = /^(about|blob|data):/.test(request.url)
    const verdict = this.driver === 'agent' && isDocument && !isInner ? validateUrlSsrf(request.url) : undefined
    const isOpen = verdict?.allowed !== false
    if (verdict?.allowed === false) {
      const refusal = `Navegación bloqueada por seguridad: ${verdict.reason}`
      note(this.#console, `[error] ${refusal}`)
      if (frameId === this.view.targetId) this.#refusal = localizedText(refusal, 'browserFailure.blocked')
    }
    const answer = isOpen
      ? this.view.send('Fetch.continueRequest', { requestId }, sessionId)
      : this.view.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }, sessionId)
    // The page may have left already.
    answer.catch(() => {})
  }

  /** The browser itself refuses what pages embed of other sites. */
  #askToSignIn(request: SignInRequest): void {
    const { resourceType, frameId, authChallenge } = request
    const { origin } = authChallenge
    this.#signIns.add(request)
    if (this.#needs.isInView()) {
      this.#followQuestions()
      return
    }
    this.#signIns.refuseAll()
    const refusal = `${origin} asks for a name and a password, which only the person can enter. Ask them to open the page in the browser beside the conversation.`
    note(this.#console, `[error] ${refusal}`)
    if (resourceType === 'Document' && frameId === this.view.targetId) {
      this.#refusal = localizedText(refusal, 'browserFailure.signIn', { origin })
    }
  }

  #refuseSignIns(): void {
    if (this.#signIns.origin === undefined) return
    this.#signIns.refuseAll()
    this.#followQuestions()
  }

  #open({ type, message, defaultPrompt }: PageDialog): void {
    const dialog = { type, message, defaultPrompt }
    if (!this.#needs.isInView()) {
      void this.#answerAlone(dialog)
      return
    }
    this.#dialog = dialog
    this.#followQuestions()
  }

  /** Answers a dialog while nobody sees the page. Nothing is agreed to but to leave the page. */
  async #answerAlone({ type, message }: PageDialog): Promise<void> {
    const accept = type === 'alert' || type === 'beforeunload'
    note(this.#console, `[${type}] ${message} (${accept ? 'accepted' : 'refused'}, as nobody sees the page)`)
    await this.view.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
  }

  /** Lets calls fail as long as the page waits for the person. */
  #followQuestions(): void {
    const question = this.#describeQuestion()
    if (!this.#isWaiting && question === undefined) return
    if (this.#isWaiting) {
      this.#awake = Promise.withResolvers()
      this.#awake.promise.catch(() => {})
    }
    this.#isWaiting = question !== undefined
    if (question !== undefined) this.#awake.reject(new Error(`The page waits for the person, who has to ${question}`))
    this.#needs.onChange()
  }

  #describeQuestion(): string | undefined {
    if (this.#dialog) return `answer its ${this.#dialog.type} first: ${JSON.stringify(this.#dialog.message)}`
    const { origin } = this.#signIns
    return origin === undefined ? undefined : `sign in to ${origin} first.`
  }

  #closeDocuments(): void {
    for (const loaderId of this.#openDocuments) this.#readyDocuments.add(loaderId)
    this.#openDocuments = []
  }

  /** The history knows the page's title as well. */
  async #followHistory(): Promise<void> {
    try {
      const { currentIndex, entries } = await this.#readHistory()
      const { url = '', title: firstTitle = '' } = entries[currentIndex] ?? {}
      const title = this.#ownTitle ?? firstTitle
      // Each page begins blank.
      const first = entries[0]?.url === 'about:blank' ? 1 : 0
      this.#change({
        url: withoutLogin(url),
        title,
        canGoBack: currentIndex > first,
        canGoForward: currentIndex < entries.length - 1,
      })
    } catch {
      // The page has closed.
    }
  }

  #change(state: Partial<PageState>): void {
    const next = { ...this.#state, ...state }
    if (isDeepStrictEqual(next, this.#state)) return
    this.#state = next
    this.#needs.onChange()
  }
}

/** Whether a command is answered in time. An error counts as an answer, such as that of a page that has closed. */
function answersWithin(milliseconds: number, command: Promise<unknown>): Promise<boolean> {
  const answer = command.then(
    () => true,
    () => true,
  )
  return withTimeout(answer, milliseconds, 'The page is busy.').catch(() => false)
}

async function shrink(pngBase64: string, width: number): Promise<string> {
  const picture = Buffer.from(pngBase64, 'base64')
  // The width stands behind the signature and the name of the first block.
  if (picture.readUInt32BE(16) <= width) return pngBase64
  // Loaded on demand: it is slow to load, and seldom needed.
  const { default: sharp } = await import('sharp')
  return (await sharp(picture).resize({ width }).png().toBuffer()).toString('base64')
}

interface NavigationAnswer {
  errorText?: string
  loaderId?: string
  isDownload?: boolean
}

interface PageHistory {
  currentIndex: number
  entries: { id: number; url: string; title: string }[]
}

interface PausedRequest {
  requestId: string
  frameId: string
  resourceType: string
  request: { url: string }
}

interface RemoteValue {
  type: string
  subtype?: string
  value?: unknown
  description?: string
  /** The first members of an object or a list. */
  preview?: { overflow: boolean; properties: { name: string; type: string; value?: string }[] }
}

interface DescribedNode {
  localName?: string
  nodeName?: string
  attributes?: readonly string[]
}

/** Answers a short name such as "button#send" or "div.card". */
function describirNodo(node?: DescribedNode): string {
  const list = node?.attributes ?? []
  const read = (name: string) => list.find((_, index) => index % 2 === 1 && list[index - 1] === name)?.trim()
  const id = read('id')
  const [firstClass] = read('class')?.split(/\s+/) ?? []
  const name = (node?.localName || node?.nodeName || 'elemento').toLowerCase()
  if (id) return `${name}#${id}`
  return firstClass ? `${name}.${firstClass}` : name
}

function describeValue({ type, subtype, value, description, preview }: RemoteValue): string {
  if (type === 'string') return String(value)
  const isList = subtype === 'array'
  // Others, such as errors and dates, describe themselves.
  if (!preview || (subtype !== undefined && !isList)) return description ?? JSON.stringify(value) ?? type
  const members = preview.properties.map((member) => {
    const text = member.type === 'string' ? JSON.stringify(member.value) : (member.value ?? member.type)
    return isList ? text : `${member.name}: ${text}`
  })
  if (preview.overflow) members.push('…')
  return isList ? `[${members.join(', ')}]` : `{ ${members.join(', ')} }`
}

/** Leaves out the login, the query and the fragment, where passwords and tokens stand. */
export function withoutSecrets(url: string): string {
  return withoutLogin(url).replace(/[?#].*$/s, '')
}

/** An address may begin with a name and a password, as in "https://name:password@example.com". */
function withoutLogin(url: string): string {
  return url.replace(/^(\w+:\/\/)[^/?#]*@/, '$1')
}

function note(entries: string[], entry: string): void {
  entries.push(entry.slice(0, MAX_ENTRY_LENGTH))
  if (entries.length > MAX_ENTRIES) entries.shift()
}
