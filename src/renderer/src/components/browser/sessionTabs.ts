/*
 * Mirrors the tabs and downloads of a session's browser in one store per session. Two requests
 * fill it, and events then replace the parts that they bring.
 */
import type { BrowserDownload, BrowserTab, BrowserTabs } from '@loomdesk/ipc/areas/browser'
import { invoke, onEvent } from '../../ipc/index.ts'
import { Store, storePerKey } from '../../store/index.ts'

interface SessionTabs extends Readonly<BrowserTabs> {
  readonly downloads: readonly BrowserDownload[]
}

/** The tabs of each session's browser, and the files that they have brought. */
export const tabsOf = storePerKey((sessionId) => {
  const store: Store<SessionTabs> = new Store<SessionTabs>({ tabs: [], crashedPages: 0, downloads: [] }, () =>
    follow(sessionId, store),
  )
  return store
})

/** Nothing has been opened in it yet. */
export function isEmpty({ url }: BrowserTab): boolean {
  return /^(about:blank)?$/.test(url)
}

/**
 * Subscribes in the same turn in which both requests leave, so no event slips by while they are
 * under way. A request that fails leaves the store as it was.
 */
function follow(sessionId: string, store: Store<SessionTabs>): () => void {
  // Merges into the state of the moment, so tabs and downloads can arrive in either order without
  // wiping each other out.
  const change = (part: Partial<SessionTabs>) => store.set({ ...store.getState(), ...part })
  invoke('browser:tabList', { sessionId }).then(change, () => {})
  invoke('browser:downloads', { sessionId }).then(change, () => {})
  return onEvent((event) => {
    if (event.sessionId !== sessionId) return
    if (event.kind === 'browser:tabList') {
      const { tabs, crashedPages } = event.payload
      change({ tabs, crashedPages })
    }
    if (event.kind === 'browser:downloads') change(event.payload)
    if (event.kind !== 'browser:tabUpdated') return
    const { tab } = event.payload
    // An unknown tab is not added: with tabs 1 and 2, an update of 3 changes neither.
    change({ tabs: store.getState().tabs.map((other) => (other.tabId === tab.tabId ? tab : other)) })
  })
}
