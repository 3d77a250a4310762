import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { startTransition, useEffect, useState } from 'react'
import { isRecord } from '@loomdesk/engine-shared/browser'
import {
  contributed,
  isAvailable,
  useAvailable,
  type Circumstances,
  type PanelTab,
  type ProjectItem,
  type ProjectItemKind,
  type Workbench,
} from '../contributions/index.ts'
import { i18n } from '../i18n/index.ts'
import { onEvent } from '../ipc/index.ts'
import { dismissToast, pushToast } from '../store/index.ts'
import { hasRoomForPanel } from '../contributions/useIsPhone.ts'
import { readPersistedLayout, writePersistedLayout } from './layoutStorage.ts'

/** The tabs beside the conversation from left to right. Others come behind them. */
const order = ['plan', 'browser', 'code', 'terminal', 'tasks', 'monitors', 'artifacts', 'documents']
const placeOf = ({ id }: PanelTab) => (order.includes(id) ? order.indexOf(id) : order.length)

export function listTabs(): PanelTab[] {
  return contributed()
    .flatMap(({ panelTabs }) => panelTabs ?? [])
    .toSorted((a, b) => placeOf(a) - placeOf(b))
}

/** The tabs that a session has now. The open one stays until the person leaves it. Without a session there are none. */
export function usePanelTabs(session: SessionSummary | null, openTab: string | undefined): PanelTab[] {
  const tabs = listTabs().map((tab) => (tab.id === openTab ? { ...tab, when: undefined } : tab))
  return useAvailable(session ? tabs : [], session!)
}

/**
 * Opens a tab that an event brings forward. What would lie over the conversation, or over a text that the person is writing in
 * the panel, is offered in a message.
 */
export function usePanelEvents(
  { now, openPanel }: Workbench,
  remember: (sessionId: string, tab: string) => void,
  openTab: string | undefined,
): void {
  useEffect(() => {
    let offer = 0
    const tabs = listTabs()
    return onEvent((event) => {
      const tab = tabs.find(({ opensWith }) => opensWith?.(event) !== undefined)
      const sessionId = tab?.opensWith?.(event)
      const { session } = now()
      if (!tab || sessionId === undefined) return
      if (session?.id !== sessionId) {
        if (!tab.take) return
        tab.take(event)
        remember(sessionId, tab.id)
        return
      }
      if (!isAvailable({ ...tab, when: undefined }, now(), session)) return
      // The tab is open already.
      if (!tab.take && tab.id === openTab) return
      const open = () => {
        tab.take?.(event)
        openPanel(tab.id)
      }
      if (hasRoomForPanel() && !isWritingInPanel()) open()
      else if (tab.take || hasRoomForPanel()) {
        // Only the last offer is shown: several would cover what the person is writing.
        dismissToast(offer)
        offer = pushToast({
          title: i18n.t('workspace.opened', { tab: i18n.t(tab.label) }),
          action: { label: i18n.t('workspace.showOpened'), run: open },
        })
      }
    })
  }, [now, openPanel, remember, openTab])
}

function isWritingInPanel(): boolean {
  const { activeElement } = document
  return activeElement?.matches('aside :is(textarea, input, [contenteditable="true"])') ?? false
}

/** Whether there is anything to show beside the session on screen. */
export function hasPanel(now: Circumstances): boolean {
  return (
    now.isPanelOpen || now.projectItem !== null || (now.session !== null && findTab(now.session, now) !== undefined)
  )
}

/** The tab of what is open of a project. */
export const PROJECT_ITEM_TAB = 'projectItem'

/** What the session shows itself, such as the plan on which it works, is in that tab already. */
export const findTabOfItem = (item: Omit<ProjectItem, 'projectId'>, session: SessionSummary | null): string =>
  (session && findItemKind(item)?.findTab?.(item.id, session)) ?? PROJECT_ITEM_TAB

/** The kinds of which a project has several, in the order in which they are listed. */
export function listItemKinds(): (Pick<ProjectItem, 'kind'> & Pick<Required<ProjectItemKind>, 'list'>)[] {
  return contributed()
    .flatMap(({ projectItems }) => Object.entries(projectItems ?? {}))
    .flatMap(([kind, { list }]) => (list ? [{ kind, list }] : []))
    .toSorted((a, b) => (a.list.order ?? 0) - (b.list.order ?? 0))
}

/** Undefined for a kind that no subject shows. */
export function findItemKind({ kind }: Pick<ProjectItem, 'kind'>): ProjectItemKind | undefined {
  return contributed().find(({ projectItems }) => projectItems?.[kind])?.projectItems?.[kind]
}

/** The panel of each session, by its id. */
type Panels = Readonly<Record<string, { tab: string; isOpen: boolean }>>

/** Each session has one open tab, or none. The last one is there again when the panel is. */
export function usePanel(isListed: (sessionId: string) => boolean) {
  const [panels, setPanels] = useState(readPanels)
  const set = (sessionId: string, panel: Panels[string]) => {
    const { tab, isOpen } = panels[sessionId] ?? {}
    if (tab === panel.tab && isOpen === panel.isOpen) return
    writePanels({ ...panels, [sessionId]: panel }, isListed)
    // The tab before stays on screen until this one has been fetched.
    startTransition(() => setPanels((panels) => ({ ...panels, [sessionId]: panel })))
  }
  return {
    openTabOf(sessionId: string): string | undefined {
      const panel = panels[sessionId]
      return panel?.isOpen ? panel.tab : undefined
    },
    open: (sessionId: string, tab: string) => set(sessionId, { tab, isOpen: true }),
    /** For when the person comes back to the session. */
    remember: (sessionId: string, tab: string) => set(sessionId, { tab, isOpen: hasRoomForPanel() }),
    close(sessionId: string) {
      const known = panels[sessionId]
      if (known) set(sessionId, { ...known, isOpen: false })
    },
    toggle(session: SessionSummary, now: Circumstances) {
      const known = panels[session.id]
      const tab = known?.tab ?? findTab(session, now)?.id
      if (tab !== undefined) set(session.id, { tab, isOpen: !known?.isOpen })
    },
  }
}

/** The panels that were open before the page was closed. None where a panel would lie over the conversation. */
function readPanels(): Panels {
  const { openPanels } = readPersistedLayout()
  if (!isRecord(openPanels) || !hasRoomForPanel()) return {}
  return Object.fromEntries(Object.entries(openPanels).map(([id, tab]) => [id, { tab: String(tab), isOpen: true }]))
}

/** Stores the open panels, without those of sessions that are gone. */
function writePanels(panels: Panels, isListed: (sessionId: string) => boolean): void {
  const lasting = new Set(listTabs().flatMap(({ id, outlivesPage }) => (outlivesPage ? id : [])))
  const open = Object.entries(panels).flatMap(([id, { tab, isOpen }]) =>
    isOpen && lasting.has(tab) && isListed(id) ? [[id, tab]] : [],
  )
  writePersistedLayout({ openPanels: Object.fromEntries(open) as object })
}

function findTab(session: SessionSummary, now: Circumstances): PanelTab | undefined {
  return listTabs().find((tab) => isAvailable(tab, now, session))
}
