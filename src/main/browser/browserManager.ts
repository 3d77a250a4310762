import { randomUUID } from 'node:crypto'
import type { EmbeddedViews } from '@loomdesk/desktop-shell'
import { isRecord } from '@loomdesk/engine-shared'
import { type EventEnvelope, localizedText } from '@loomdesk/ipc'
import type { BrowserTabs, PageSize } from '@loomdesk/ipc/areas/browser'
import type { PreviewBrowserProfile } from '@loomdesk/ipc/areas/preview'
import { MAIN_AGENT_KEY } from '@loomdesk/ipc/constants/browser'
import { projectPreviewPartitionName } from '../sessions/index.ts'
import { type BrowserController, DEFAULT_BROWSER_VIEWPORT, HungPageError, withoutSecrets } from './browserController.ts'
import { PageInput } from './pageInput.ts'
import { PagePictures } from './pagePictures.ts'
import { createPageStorage, type PageStorage, PreviewStorage } from './pageStorage.ts'
import { type LoginResult, loginWithSecret, typeSecret } from './secretEntry.ts'
import { resolveBrowserOwner, SessionBrowser, type TabEntry } from './sessionBrowser.ts'

export interface BrowserRegistry {
  registerBrowser(sessionId: string, partitions: readonly string[]): void
  cleanupBrowsers(sessionId: string, clearPartition?: (partition: string) => Promise<void>): Promise<void>
  wasDeleted(sessionId: string): boolean
}

export interface PreviewRegistry {
  registerProjectPreview(projectId: string, sessionId: string, partition: string): void
  releaseProjectPreview(projectId: string, sessionId: string): void
  cleanupProjectPreview(projectId: string, clearPartition?: (partition: string) => Promise<void>): Promise<void>
}

interface Needs {
  views: Pick<EmbeddedViews, 'open' | 'clear' | 'list' | 'watchRequests'>
  /** Remembers what has to be cleared with a session, also for the next start. */
  registry: BrowserRegistry
  /** Remembers what has to be cleared with a project. */
  previews: PreviewRegistry
  broadcast(event: EventEnvelope): void
  sendPicture(picture: Uint8Array): void
  log: { error(details: object, message: string): void }
  now(): number
}

/** Where the pages of a session's preview keep what they store. */
interface PreviewPlace {
  projectId: string
  profile: PreviewBrowserProfile
  storage: PreviewStorage
}

type EntryIn<Enter> = Enter extends (controller: BrowserController, ...entry: infer Entry) => unknown ? Entry : never

const NO_TAB = localizedText(
  'No hay ninguna pestaña abierta todavía: navega primero con browser_navigate.',
  'browserFailure.noTab',
)
const CRASHED = localizedText('The page has crashed. Open it again with browser_navigate.', 'browserFailure.crashed')

const OWN_PREFIX = 'persist:browser-'
/** Where the pages of a session keep what they store, but for those of a preview. */
export const ownPartition = (sessionId: string): string => OWN_PREFIX + sessionId
const EPHEMERAL_PREFIX = 'loom-preview-'

/** An address may hold a whole page. */
const MAX_SHOWN_LENGTH = 300

/**
 * The built-in browser: the tabs of all sessions, and which of them the window shows. A caller may be any agent of a
 * session.
 */
export class BrowserManager {
  readonly #needs: Needs
  readonly #sessions = new Map<string, SessionBrowser>()
  readonly #deleted = new Set<string>()
  /** The previews of the sessions that show how a project runs. */
  readonly #previews = new Map<string, PreviewPlace>()
  /** The storages in which the sessions of a project stay signed in, by partition. */
  readonly #projectStorages = new Map<string, PageStorage>()
  readonly #bounds = new Map<string, PageSize>()
  /** Tabs that agents have asked for and that are not there yet, by the caller and the storage. */
  readonly #opening = new Map<string, Promise<TabEntry>>()
  readonly #inputs = new WeakMap<TabEntry, PageInput>()
  readonly #pictures: PagePictures
  #attachedSessionId: string | undefined

  constructor(needs: Needs) {
    this.#needs = needs
    this.#pictures = new PagePictures(needs.sendPicture)
  }

  // For agents: each acts on its own tab.

  async navigate(callerId: string, url: string, signal?: AbortSignal): Promise<void> {
    await this.#lead(
      await this.#tabForAgent(callerId),
      resolveBrowserOwner(callerId).rootSessionId,
      ({ controller }) => {
        controller.driver = 'agent'
        return controller.navigate(url, { signal })
      },
    )
  }

  readPage(callerId: string): Promise<{ yaml: string; refCount: number }> {
    return this.#requireOwnTab(callerId).controller.readPage()
  }

  async click(callerId: string, ref: string, signal?: AbortSignal): Promise<void> {
    await this.#drive(callerId).click(ref, signal)
  }

  async type(callerId: string, ref: string, text: string, signal?: AbortSignal): Promise<void> {
    await this.#drive(callerId).type(ref, text, signal)
  }

  readConsole(callerId: string): { entries: string[] } {
    return this.#requireOwnTab(callerId).controller.readConsole()
  }

  readNetwork(callerId: string): { entries: string[] } {
    return this.#requireOwnTab(callerId).controller.readNetwork()
  }

  screenshot(callerId: string): Promise<{ pngBase64: string }> {
    return this.#requireOwnTab(callerId).controller.screenshot()
  }

  async currentHttpsOrigin(callerId: string): Promise<string> {
    return this.#requireOwnTab(callerId).controller.currentHttpsOrigin()
  }

  async typeSecret(callerId: string, ...entry: EntryIn<typeof typeSecret>): Promise<string> {
    return typeSecret(this.#drive(callerId), ...entry)
  }

  async loginWithSecret(callerId: string, ...entry: EntryIn<typeof loginWithSecret>): Promise<LoginResult> {
    return loginWithSecret(this.#drive(callerId), ...entry)
  }

  listTabs(callerId: string): BrowserTabs {
    const browser = this.#sessions.get(resolveBrowserOwner(callerId).rootSessionId)
    return browser?.listTabs() ?? { tabs: [], crashedPages: 0 }
  }

  async tabCreate(callerId: string): Promise<{ tabId: string }> {
    const { rootSessionId, agentKey } = resolveBrowserOwner(callerId)
    const storage = this.#previews.get(rootSessionId)?.storage
    const { tabId } = await this.#getOrCreate(rootSessionId).createTab(agentKey, storage)
    return { tabId }
  }

  setVisibleTab(callerId: string, tabId: string): void {
    this.#requireBrowser(callerId).setVisibleTab(tabId)
  }

  tabClose(callerId: string, tabId: string): void {
    this.#requireBrowser(callerId).closeTab(tabId)
  }

  /** Fails for the tab of another agent. */
  requireOwner(callerId: string, tabId: string): void {
    const { ownerAgentKey } = this.#requireBrowser(callerId).requireTab(tabId)
    if (ownerAgentKey !== resolveBrowserOwner(callerId).agentKey) {
      throw new Error(`The tab "${tabId}" belongs to another agent.`)
    }
  }

  /** Says to the person who is asked about a call where it acts. */
  describePage({ sessionId, toolName, input }: { sessionId: string; toolName: string; input: unknown }) {
    // The page that is to be opened stands in the call itself.
    if (!/^browser_(?!navigate$)/.test(toolName) || !isRecord(input)) return undefined
    const { rootSessionId, agentKey } = resolveBrowserOwner(sessionId)
    const own = this.#sessions.get(rootSessionId)?.getTabForAgent(agentKey, this.#previews.has(rootSessionId))
    const tabId = toolName === 'browser_tabs' ? input['tabId'] : own?.tabId
    const tab = this.listTabs(sessionId).tabs.find((listed) => listed.tabId === tabId)
    if (!tab) return undefined
    const elements = Object.entries(input).flatMap(([field, ref]) => {
      const label = /ref$/i.test(field) && own?.controller.frames.findNode(String(ref))?.label
      return label ? [[field, { ...label, name: own.controller.protection.redact(label.name) }] as const] : []
    })
    return {
      title: tab.title.slice(0, MAX_SHOWN_LENGTH),
      url: withoutSecrets(tab.url).slice(0, MAX_SHOWN_LENGTH),
      elements: Object.fromEntries(elements),
    }
  }

  // For previews of a project. While a session has one, its agents work in tabs of the preview.

  /**
   * Prepares the storage of a preview. A private profile is new each time. In that of the project, all its sessions are
   * signed in alike.
   */
  async configurePreviewProfile(sessionId: string, projectId: string, profile: PreviewBrowserProfile): Promise<void> {
    await this.releasePreviewProfile(sessionId)
    if (this.#deleted.has(sessionId)) throw new Error(`Browser session ${sessionId} is being deleted.`)
    const { previews, views } = this.#needs
    if (profile === 'ephemeral') {
      const storage = createPageStorage(views, `${EPHEMERAL_PREFIX}${sessionId}-${randomUUID()}`)
      this.#previews.set(sessionId, { projectId, profile, storage: new PreviewStorage(storage) })
      return
    }
    const partition = projectPreviewPartitionName(projectId)
    previews.registerProjectPreview(projectId, sessionId, partition)
    const storage = this.#projectStorages.get(partition) ?? createPageStorage(views, partition)
    this.#projectStorages.set(partition, storage)
    this.#previews.set(sessionId, { projectId, profile, storage: new PreviewStorage(storage) })
  }

  /** Closes the tabs of the preview. Resolves when a private profile is gone. */
  async releasePreviewProfile(sessionId: string): Promise<void> {
    const preview = this.#previews.get(sessionId)
    if (!preview) return
    this.#previews.delete(sessionId)
    this.#sessions.get(sessionId)?.closePreviews()
    const { projectId, profile, storage } = preview
    if (profile !== 'ephemeral') this.#needs.previews.releaseProjectPreview(projectId, sessionId)
    // A page that is still opening would start the browser anew.
    await storage.close()
    if (profile === 'ephemeral') await this.#clearEphemeral(storage.partition)
  }

  /** Signs all sessions out of the project's preview. It can be repeated, and finds what an earlier process has left. */
  async revokePreviewProfile(projectId: string): Promise<void> {
    const partition = projectPreviewPartitionName(projectId)
    const users = [...this.#previews].filter(([, { storage }]) => storage.partition === partition)
    await Promise.all(users.map(([sessionId]) => this.releasePreviewProfile(sessionId)))
    const { previews, views } = this.#needs
    await previews.cleanupProjectPreview(projectId, () => views.clear(partition))
    this.#projectStorages.delete(partition)
  }

  hasPreviewTab(sessionId: string): boolean {
    return this.#sessions.get(sessionId)?.hasPreview() ?? false
  }

  /** Shows the page to the person as well. */
  async navigatePreview(callerId: string, url: string, signal?: AbortSignal): Promise<void> {
    const { rootSessionId } = resolveBrowserOwner(callerId)
    const preview = this.#previews.get(rootSessionId)
    if (!preview) throw new Error('Preview browser profile is not configured.')
    const { tabId, controller } = await this.#tabForAgent(callerId)
    this.setVisibleTab(rootSessionId, tabId)
    // Another copy of the project may have had the same address, and its worker would show the page from there.
    if (preview.profile !== 'ephemeral') await controller.forgetCopies(new URL(url).origin)
    controller.driver = 'agent'
    await controller.navigate(url, { signal })
  }

  /** Removes the private profiles that a crash has left. Those of running previews stay. */
  async clearLeftPreviews(): Promise<void> {
    const inUse = [...this.#previews.values()].map(({ storage }) => storage.partition)
    const left = this.#needs.views
      .list()
      .filter((partition) => partition.startsWith(EPHEMERAL_PREFIX) && !inUse.includes(partition))
    await Promise.all(left.map((partition) => this.#clearEphemeral(partition)))
  }

  // For the person: the tab in view, whoever it belongs to.

  findVisibleTab(sessionId: string): TabEntry | undefined {
    return this.#sessions.get(sessionId)?.getVisibleTab()
  }

  requireVisibleTab(sessionId: string): TabEntry {
    const tab = this.findVisibleTab(sessionId)
    if (!tab) throw new Error('No tab is open.')
    return tab
  }

  inputOf(sessionId: string): PageInput {
    const tab = this.requireVisibleTab(sessionId)
    let input = this.#inputs.get(tab)
    if (!input) this.#inputs.set(tab, (input = new PageInput(tab.controller)))
    return input
  }

  async browse(sessionId: string, url: string): Promise<void> {
    const tab = this.findVisibleTab(sessionId) ?? (await this.#tabForAgent(sessionId, false))
    await this.#lead(tab, sessionId, (own) => browse(own, url))
  }

  /** Opens a tab that stays when a preview ends. */
  async openTab(sessionId: string): Promise<{ tabId: string }> {
    const { tabId } = await this.#getOrCreate(sessionId).createTab(MAIN_AGENT_KEY)
    this.setVisibleTab(sessionId, tabId)
    return { tabId }
  }

  /** Whose pages a partition belongs to. Of several sessions it is the one that the person sees. */
  findSession(partition: string): string | undefined {
    const users = [...this.#previews].filter(([, { storage }]) => storage.partition === partition)
    const [user] = users.find(([sessionId]) => sessionId === this.#attachedSessionId) ?? users[0] ?? []
    return user ?? (partition.startsWith(OWN_PREFIX) ? partition.slice(OWN_PREFIX.length) : undefined)
  }

  /** Opens a page in the tab where the session's own agent goes on. */
  async openForAgent(sessionId: string, url: string): Promise<void> {
    try {
      await browse(await this.#tabForAgent(sessionId), url)
    } catch (error) {
      this.#needs.log.error({ err: error, sessionId }, 'The page that a message names could not be opened')
    }
  }

  async settleCrash(sessionId: string, reopen: boolean): Promise<void> {
    const pages = await this.#requireBrowser(sessionId).settleCrash(reopen)
    await Promise.all(pages.map(({ tab, url }) => browse(tab, url)))
  }

  renameTab(sessionId: string, tabId: string, title: string): void {
    this.#requireBrowser(sessionId).renameTab(tabId, title)
  }

  attach(sessionId: string): void {
    if (this.#attachedSessionId !== sessionId) this.detach()
    this.#attachedSessionId = sessionId
    this.#pictures.restart()
    this.#syncAttachedView()
  }

  /** The tab gets a usable size again, whatever the panel had. */
  detach(sessionId = this.#attachedSessionId): void {
    if (sessionId === undefined) return
    const isAttached = this.#attachedSessionId === sessionId
    if (isAttached) this.#attachedSessionId = undefined
    this.#syncAttachedView()
    const tab = this.findVisibleTab(sessionId)
    tab?.controller.leaveView()
    if (tab && !tab.fixedSize) this.#resize(sessionId, tab, DEFAULT_BROWSER_VIEWPORT)
  }

  setBounds(sessionId: string, { width, height }: PageSize): void {
    this.#bounds.set(sessionId, { width, height })
    this.#syncAttachedView()
  }

  setSize(sessionId: string, size: PageSize | undefined): void {
    const tab = this.requireVisibleTab(sessionId)
    tab.fixedSize = size
    this.#resize(sessionId, tab, size ?? this.#bounds.get(sessionId) ?? DEFAULT_BROWSER_VIEWPORT)
    this.#needs.broadcast({
      kind: 'browser:tabUpdated',
      sessionId,
      payload: { tab: this.#requireBrowser(sessionId).describeTab(tab) },
    })
  }

  drawn(): void {
    this.#pictures.drawn()
  }

  /** Closes the tabs. What pages have stored stays. */
  suspendSession(sessionId: string): void {
    const browser = this.#sessions.get(sessionId)
    this.#sessions.delete(sessionId)
    this.#bounds.delete(sessionId)
    browser?.disposeAll()
    this.#syncAttachedView()
  }

  /** Removes also what pages have stored. It can be repeated, and finds what an earlier process has left. */
  async destroySession(sessionId: string): Promise<void> {
    // No call that is still on its way may begin anew.
    this.#deleted.add(sessionId)
    this.suspendSession(sessionId)
    await this.releasePreviewProfile(sessionId)
    const { registry, views } = this.#needs
    await registry.cleanupBrowsers(sessionId, (partition) => views.clear(partition))
  }

  /** Removes what pages have stored for sessions that another process has deleted. That one has a browser of its own. */
  async clearDeleted(liveSessionIds: readonly string[]): Promise<void> {
    const { registry, views, log } = this.#needs
    const live = new Set(liveSessionIds.map(ownPartition))
    for (const partition of views.list()) {
      const sessionId = partition.slice(OWN_PREFIX.length)
      if (!partition.startsWith(OWN_PREFIX) || live.has(partition)) continue
      try {
        if (registry.wasDeleted(sessionId)) await views.clear(partition)
      } catch (error) {
        log.error({ err: error, sessionId }, 'The pages of a deleted session are still signed in')
      }
    }
  }

  async disposeAll(): Promise<void> {
    this.#attachedSessionId = undefined
    const released = [...this.#previews.keys()].map((sessionId) => this.releasePreviewProfile(sessionId))
    for (const sessionId of this.#sessions.keys()) this.suspendSession(sessionId)
    await Promise.all(released)
  }

  #getOrCreate(sessionId: string): SessionBrowser {
    if (this.#deleted.has(sessionId)) throw new Error(`Browser session ${sessionId} is being deleted.`)
    const known = this.#sessions.get(sessionId)
    if (known) return known
    const partition = ownPartition(sessionId)
    const { broadcast, registry, views, now } = this.#needs
    registry.registerBrowser(sessionId, [partition])
    const browser = new SessionBrowser({
      now,
      storage: createPageStorage(views, partition),
      isShown: () => this.#attachedSessionId === sessionId,
      onTabUpdated: (tab) => broadcast({ kind: 'browser:tabUpdated', sessionId, payload: { tab } }),
      onCopied: () => broadcast({ kind: 'browser:copied', sessionId, payload: {} }),
      onFileChooser: (isMultiple) => broadcast({ kind: 'browser:fileChooser', sessionId, payload: { isMultiple } }),
      onTabListChanged: (openedTabId) => {
        this.#syncAttachedView()
        broadcast({ kind: 'browser:tabList', sessionId, payload: { ...browser.listTabs(), openedTabId } })
      },
    })
    this.#sessions.set(sessionId, browser)
    return browser
  }

  #requireBrowser(callerId: string): SessionBrowser {
    const browser = this.#sessions.get(resolveBrowserOwner(callerId).rootSessionId)
    if (!browser) throw new Error(NO_TAB)
    return browser
  }

  #requireOwnTab(callerId: string): TabEntry {
    const { rootSessionId, agentKey } = resolveBrowserOwner(callerId)
    const browser = this.#sessions.get(rootSessionId)
    const tab = browser?.getTabForAgent(agentKey, this.#previews.has(rootSessionId))
    if (!tab) throw new Error(browser?.hasCrashed(agentKey) ? CRASHED : NO_TAB)
    return tab
  }

  /** Finds the page for an agent's step that may lead to another one. */
  #drive(callerId: string): BrowserController {
    const { controller } = this.#requireOwnTab(callerId)
    controller.driver = 'agent'
    return controller
  }

  #tabForAgent(callerId: string, mayBePreview = true): Promise<TabEntry> {
    const { rootSessionId, agentKey } = resolveBrowserOwner(callerId)
    const browser = this.#getOrCreate(rootSessionId)
    const storage = mayBePreview ? this.#previews.get(rootSessionId)?.storage : undefined
    const known = browser.getTabForAgent(agentKey, storage !== undefined)
    if (known) return Promise.resolve(known)
    const key = `${callerId} ${storage?.partition}`
    let opening = this.#opening.get(key)
    if (!opening) {
      opening = browser.createTab(agentKey, storage).finally(() => this.#opening.delete(key))
      this.#opening.set(key, opening)
    }
    return opening
  }

  /** Leads a tab to another page. One whose page hangs makes way for a new tab. */
  async #lead(tab: TabEntry, sessionId: string, work: (tab: TabEntry) => Promise<void>): Promise<void> {
    try {
      await work(tab)
    } catch (error) {
      if (!(error instanceof HungPageError)) throw error
      const browser = this.#getOrCreate(sessionId)
      const isVisible = browser.getVisibleTab() === tab
      browser.closeTab(tab.tabId)
      const storage = tab.isPreview ? this.#previews.get(sessionId)?.storage : undefined
      const next = await browser.createTab(tab.ownerAgentKey, storage)
      if (isVisible) browser.setVisibleTab(next.tabId)
      await work(next)
    }
  }

  async #clearEphemeral(partition: string): Promise<void> {
    try {
      await this.#needs.views.clear(partition)
    } catch (error) {
      this.#needs.log.error({ err: error, partition }, 'A private profile is still there. The next start removes it.')
    }
  }

  /** Shows the one right page in the window, in the size of its place there. */
  #syncAttachedView(): void {
    const sessionId = this.#attachedSessionId
    const tab = sessionId === undefined ? undefined : this.findVisibleTab(sessionId)
    const bounds = sessionId === undefined ? undefined : this.#bounds.get(sessionId)
    if (sessionId !== undefined && tab && bounds) this.#resize(sessionId, tab, tab.fixedSize ?? bounds)
    this.#pictures.show(tab?.controller.view)
  }

  #resize(sessionId: string, { controller }: TabEntry, { width, height }: PageSize): void {
    if (controller.viewport.width === Math.round(width) && controller.viewport.height === Math.round(height)) return
    controller.setViewport(width, height).catch((error: unknown) => {
      const details = { err: error, sessionId, width, height }
      this.#needs.log.error(details, 'browser: no se pudo aplicar el viewport a la pestaña visible')
    })
  }
}

/** Opens a page for the person. The page says itself what has failed, and they try again. */
async function browse({ controller }: TabEntry, url: string): Promise<void> {
  await controller.takeOver()
  await controller.navigate(url, { retryDelaysMs: [] }).catch((error: unknown) => {
    if (error instanceof HungPageError) throw error
  })
}
