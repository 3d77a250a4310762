import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { startTransition, useEffect, useEffectEvent, useState } from 'react'
import type { ProjectItem, ViewName } from '../contributions/index.ts'
import { useAppActions, useSelectedSession, useSession } from '../components/sessions/index.ts'
import { findTabOfItem, PROJECT_ITEM_TAB } from './panelTabs.ts'

/** A session that does not exist yet. */
export interface Draft {
  /** The folder from whose line the person began. */
  folder?: string
  /** The project to which it is to belong. */
  projectId?: string
  /** The session whose conversation it is to go on with. */
  continues?: string
  /** Each time that the person begins anew, the view does too. */
  openedAt: number
}

interface OpenView {
  name: ViewName
  params: object
}

interface OpenProjectItem {
  item: ProjectItem
  /** Another tab of the panel can lie before it. */
  isInFront: boolean
  /** The person has closed the panel with it. */
  isHidden?: boolean
}

/** What the person sees beside the sidebar, and the ways to something else. */
export function useNavigation() {
  // The list is read when it is needed: the whole window would be drawn again with each of its changes.
  const { select, getState } = useAppActions()
  const selected = useSelectedSession()
  const [draft, setDraft] = useState<Draft>()
  /** The view that lies over the session, which is there again afterwards. */
  const [view, setView] = useState<OpenView>()
  const [projectItem, setProjectItem] = useState<OpenProjectItem>()
  /** The last conversation of each project that the person has opened, by the project's id. */
  const [lastSessions] = useState(() => new Map<string, string>())
  /** The sidebar of a phone. */
  const [isSheetOpen, setSheetOpen] = useState(false)

  const shownProjectId = draft ? draft.projectId : selected?.projectId
  /** The conversation of a board is never without it. */
  const ownItem = draft ? undefined : findOwnItem(selected)
  // The item closes with its conversation, even if that was deleted elsewhere.
  const isShown = ownItem ? projectItem?.item.id === ownItem.id : projectItem?.item.projectId === shownProjectId
  const shownItem = isShown ? projectItem : ownItem && { item: ownItem, isInFront: true }

  // The conversation of a new board comes into the list a moment after the board.
  const boardId = projectItem?.item.kind === 'flowboard' ? projectItem.item.id : null
  const lateSessionId = useSession(boardId)?.id
  const joinBoard = useEffectEvent((sessionId: string) => {
    if (selected?.id !== sessionId || draft) show(sessionId)
  })
  useEffect(() => {
    if (lateSessionId !== undefined) joinBoard(lateSessionId)
  }, [lateSessionId])

  function show(sessionId: string): void {
    const session = getState().sessions.find(({ id }) => id === sessionId)
    const projectId = session?.projectId
    if (projectId && !findOwnItem(session)) lastSessions.set(projectId, sessionId)
    select(sessionId)
    setDraft(undefined)
  }

  return {
    selected: draft ? null : selected,
    /** Where there is no session, the first one begins. */
    draft,
    view,
    projectItem: shownItem,
    isSheetOpen,
    setSheetOpen,
    openSession(sessionId: string) {
      setProjectItem(undefined)
      show(sessionId)
      setView(undefined)
      setSheetOpen(false)
    },
    // The session takes the place of the draft. Open panels and views stay.
    replaceDraft(sessionId: string, openedAt: number | undefined) {
      const isThere = draft ? draft.openedAt === openedAt : !selected || selected.id === sessionId
      if (isThere) show(sessionId)
      return isThere
    },
    openNewSession(folder?: string, projectId?: string, continues?: string) {
      setDraft({ folder, projectId, continues, openedAt: performance.now() })
      setProjectItem(undefined)
      setView(undefined)
      setSheetOpen(false)
    },
    openProjectItem(item: ProjectItem) {
      const { projectId } = item
      const all = getState()
        .sessions.filter((session) => session.projectId === projectId && !session.archived)
        .toSorted((a, b) => b.updatedAt - a.updatedAt)
      const members = all.filter((session) => !findOwnItem(session))
      const worker =
        all.find((session) => findOwnItem(session)?.id === item.id) ??
        members.find((member) => findTabOfItem(item, member) !== PROJECT_ITEM_TAB)
      if (worker || ownItem || shownProjectId !== projectId) {
        const last = members.find(({ id }) => id === lastSessions.get(projectId))
        const member = worker || last || members[0]
        if (member) select(member.id)
        setDraft(member ? undefined : { projectId, openedAt: performance.now() })
      }
      setView(undefined)
      setSheetOpen(false)
      setProjectItem({ item, isInFront: true })
    },
    changeProjectItem: (change: Partial<OpenProjectItem>) => setProjectItem(shownItem && { ...shownItem, ...change }),
    closeProjectItem: () => setProjectItem(undefined),
    openView(name: ViewName, params: object) {
      setSheetOpen(false)
      // What is shown stays until the view has been fetched.
      startTransition(() => setView({ name, params }))
    },
    closeView: () => setView(undefined),
  }
}

/** A board has a conversation of its own, with the same id. It is for nothing else. */
export function findOwnItem(session: SessionSummary | null | undefined): ProjectItem | undefined {
  const { id, role, projectId } = session ?? {}
  return role === 'flowboard' && id && projectId ? { kind: 'flowboard', projectId, id } : undefined
}
