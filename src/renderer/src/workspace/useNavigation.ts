import { startTransition, useState } from 'react'
import type { ViewName } from '../contributions/index.ts'
import { useAppActions, useSelectedSession } from '../components/sessions/index.ts'

/** A session that does not exist yet. */
interface Draft {
  /** The folder from whose line the person began. */
  folder?: string
  /** Each time that the person begins anew, the view does too. */
  openedAt: number
}

interface OpenView {
  name: ViewName
  params: object
}

/** What the person sees beside the sidebar, and the ways to something else. */
export function useNavigation() {
  const { select } = useAppActions()
  const selected = useSelectedSession()
  const [draft, setDraft] = useState<Draft>()
  /** It lies over the session, which is there again afterwards. */
  const [view, setView] = useState<OpenView>()
  /** The sidebar of a phone. */
  const [isSheetOpen, setSheetOpen] = useState(false)

  return {
    selected: draft ? null : selected,
    /** Where there is no session, the first one begins. */
    draft,
    view,
    isSheetOpen,
    setSheetOpen,
    openSession(sessionId: string) {
      select(sessionId)
      setDraft(undefined)
      setView(undefined)
      setSheetOpen(false)
    },
    openNewSession(folder?: string) {
      setDraft({ folder, openedAt: performance.now() })
      setView(undefined)
      setSheetOpen(false)
    },
    openView(name: ViewName, params: object) {
      setSheetOpen(false)
      // What is shown stays until the view has been fetched.
      startTransition(() => setView({ name, params }))
    },
    closeView: () => setView(undefined),
  }
}
