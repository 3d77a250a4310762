import type { EmbeddedView } from '@loomdesk/desktop-shell'
import { findRootSession } from '@loomdesk/engine-shared'
import type { BrowserTab, BrowserTabs, PageSize } from '@loomdesk/ipc/areas/browser'
import { MAIN_AGENT_KEY } from '@loomdesk/ipc/constants/browser'
import { BrowserController } from './browserController.ts'
import type { PageStorage } from './pageStorage.ts'
import { TabProtection } from './tabProtection.ts'

export interface BrowserOwner {
  rootSessionId: string
  agentKey: string
}

/** Finds whose browser a caller uses, and which tabs there are its own: each agent has others, and one sign-in serves all. */
export function resolveBrowserOwner(sessionId: string): BrowserOwner {
  const rootSessionId = findRootSession(sessionId)
  return { rootSessionId, agentKey: rootSessionId === sessionId ? MAIN_AGENT_KEY : sessionId }
}

export interface TabEntry {
  tabId: string
  controller: BrowserController
  ownerAgentKey: string
  /** Given by a person, whatever the page calls itself. */
  ownTitle?: string
  fixedSize?: PageSize
  /** The tab shows a project that runs here, and closes when that ends. */
  isPreview: boolean
  /** The tab whose page has opened this one. */
  openerId?: string
}

type CrashedPage = Pick<TabEntry, 'ownerAgentKey' | 'ownTitle'> & { url: string }

interface SessionBrowserNeeds {
  storage: PageStorage
  /** Whether the person sees the tab in view. */
  isShown(): boolean
  now(): number
  onTabUpdated(tab: BrowserTab): void
  onFileChooser(isMultiple: boolean): void
  onCopied(): void
  /** `openedTabId` names the tab that has just been opened. */
  onTabListChanged(openedTabId?: string): void
}

/** The tabs of a session. */
export class SessionBrowser {
  readonly #needs: SessionBrowserNeeds
  readonly #tabs = new Map<string, TabEntry>()
  /** The pages that have crashed, until the person opens them again or does not want them. */
  #crashed: CrashedPage[] = []
  #count = 0
  #visibleTabId: string | undefined
  #isDisposed = false

  constructor(needs: SessionBrowserNeeds) {
    this.#needs = needs
  }

  /** The tab of a preview has a storage of its own. */
  async createTab(ownerAgentKey: string, preview?: PageStorage): Promise<TabEntry> {
    const storage = preview ?? this.#needs.storage
    const view = await storage.open()
    if (this.#isDisposed || storage.isClosed) {
      view.close()
      throw new Error('The tab was closed before its page was there.')
    }
    const protection = new TabProtection(storage.passwords)
    return this.#add(view, { ownerAgentKey, isPreview: preview !== undefined }, protection)
  }

  hasCrashed(agentKey: string): boolean {
    return this.#crashed.some(({ ownerAgentKey }) => ownerAgentKey === agentKey)
  }

  /** Answers the tabs in which the crashed pages are to be opened again, with their addresses. */
  async settleCrash(reopen: boolean): Promise<{ tab: TabEntry; url: string }[]> {
    const crashed = this.#crashed
    this.#crashed = []
    this.#needs.onTabListChanged()
    if (!reopen) return []
    return Promise.all(
      crashed.map(async ({ url, ownerAgentKey, ownTitle }) => {
        const tab = await this.createTab(ownerAgentKey)
        tab.ownTitle = ownTitle
        return { tab, url }
      }),
    )
  }

  /** The tab in view wins where the agent has several. Another agent's tab is never its own. */
  getTabForAgent(agentKey: string, isPreview = false): TabEntry | undefined {
    const isOwn = (tab: TabEntry) => tab.ownerAgentKey === agentKey && tab.isPreview === isPreview
    const visible = this.getVisibleTab()
    return visible && isOwn(visible) ? visible : [...this.#tabs.values()].find(isOwn)
  }

  getVisibleTab(): TabEntry | undefined {
    return this.#visibleTabId === undefined ? undefined : this.#tabs.get(this.#visibleTabId)
  }

  setVisibleTab(tabId: string): void {
    if (this.#visibleTabId === this.requireTab(tabId).tabId) return
    this.getVisibleTab()?.controller.leaveView()
    this.#visibleTabId = tabId
    this.#needs.onTabListChanged()
  }

  requireTab(tabId: string): TabEntry {
    const tab = this.#tabs.get(tabId)
    if (!tab) throw new Error(`There is no tab "${tabId}" any more.`)
    return tab
  }

  closeTab(tabId: string): void {
    const tab = this.#tabs.get(tabId)
    if (!tab) return
    this.#remove(tab)
    tab.controller.dispose()
  }

  hasPreview(): boolean {
    return [...this.#tabs.values()].some(({ isPreview }) => isPreview)
  }

  closePreviews(): void {
    for (const { tabId, isPreview } of this.#tabs.values()) if (isPreview) this.closeTab(tabId)
  }

  listTabs(): BrowserTabs {
    return { tabs: [...this.#tabs.values()].map((tab) => this.describeTab(tab)), crashedPages: this.#crashed.length }
  }

  renameTab(tabId: string, title: string): void {
    const tab = this.requireTab(tabId)
    tab.ownTitle = title.trim() || undefined
    this.#needs.onTabUpdated(this.describeTab(tab))
  }

  describeTab({ tabId, controller, ownerAgentKey, ownTitle, fixedSize }: TabEntry): BrowserTab {
    const { title, ...state } = controller.state
    return {
      tabId,
      ...state,
      title: ownTitle ?? (title || nameAddress(state.url) || 'Nueva Pestaña'),
      hasOwnTitle: ownTitle !== undefined,
      ownerAgentKey,
      isVisible: tabId === this.#visibleTabId,
      fixedSize,
      dialog: controller.dialog,
      signInOrigin: controller.signInOrigin,
    }
  }

  disposeAll(): void {
    this.#isDisposed = true
    for (const tabId of this.#tabs.keys()) this.closeTab(tabId)
  }

  #add(
    view: EmbeddedView,
    kind: Pick<TabEntry, 'isPreview' | 'openerId' | 'ownerAgentKey'>,
    protection: TabProtection,
  ): TabEntry {
    const tabId = `tab_${++this.#count}_${this.#needs.now()}`
    const needs = {
      isInView: () => this.#visibleTabId === tabId && this.#needs.isShown(),
      onChange: () => {
        if (this.#tabs.has(tabId)) this.#needs.onTabUpdated(this.describeTab(tab))
      },
      onFileChooser: (isMultiple: boolean) => this.#needs.onFileChooser(isMultiple),
      onCopied: () => this.#needs.onCopied(),
    }
    const controller = new BrowserController(view, needs, protection)
    const tab: TabEntry = { tabId, controller, ...kind }
    this.#tabs.set(tabId, tab)
    view.on('closed', (_, hasCrashed) => {
      const { url } = controller.state
      const { ownerAgentKey, ownTitle, isPreview } = tab
      // A preview opens its page itself.
      if (hasCrashed && this.#tabs.has(tabId) && !isPreview && /^https?:/.test(url)) {
        this.#crashed.push({ url, ownerAgentKey, ownTitle })
      }
      this.#remove(tab)
    })
    view.on('opened', (opened) => {
      const isInView = this.#visibleTabId === tabId && controller.driver === 'person'
      const child = this.#add(opened, { ...kind, openerId: tabId }, protection)
      child.controller.driver = controller.driver
      if (isInView) this.setVisibleTab(child.tabId)
    })
    this.#visibleTabId ??= tabId
    this.#needs.onTabListChanged(tabId)
    return tab
  }

  #remove(tab: TabEntry): void {
    if (!this.#tabs.delete(tab.tabId)) return
    if (this.#visibleTabId === tab.tabId) {
      const [first] = this.#tabs.keys()
      this.#visibleTabId = tab.openerId !== undefined && this.#tabs.has(tab.openerId) ? tab.openerId : first
    }
    this.#needs.onTabListChanged()
  }
}

/** Names a page that has no title by its host, or a file by its name. */
function nameAddress(url: string): string | undefined {
  const { protocol, host, pathname = '' } = URL.parse(url) ?? {}
  return protocol === 'file:' ? pathname.split('/').findLast(Boolean) : host
}
