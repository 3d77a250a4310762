import { useState } from 'react'
import { useAppActions, useSelectedSession } from '../components/sessions/index.ts'
import { useStableHandlers } from './useStableHandlers.ts'

/** A session that does not exist yet. */
interface Draft {
  /** The folder from whose line the person began. */
  folder?: string
  /** Each time that the person begins anew, the view does too. */
  openedAt: number
}

/** What the person sees beside the sidebar, and the ways to something else. The functions stay the same. */
export function useNavigation() {
  const { select } = useAppActions()
  const selected = useSelectedSession()
  const [draft, setDraft] = useState<Draft>()
  /** They lie over the session, which is there again afterwards. Without a section, a phone shows the list of them. */
  const [settings, setSettings] = useState<{ section?: string }>()
  /** The sidebar of a phone. */
  const [isSheetOpen, setSheetOpen] = useState(false)

  const show = (next: { draft?: Draft; settings?: { section?: string } }) => {
    if (!next.settings) setDraft(next.draft)
    setSettings(next.settings)
    setSheetOpen(false)
  }
  const functions = useStableHandlers({
    openSession(sessionId: string) {
      select(sessionId)
      show({})
    },
    openNewSession: (folder?: string) => show({ draft: { folder, openedAt: performance.now() } }),
    openSettings: (section?: string) => show({ settings: { section } }),
    closeSettings: () => setSettings(undefined),
    setSheetOpen,
  })
  return {
    /** Null while something else is shown. */
    session: settings || draft ? null : selected,
    /** Where there is no session, the first one begins. */
    draft,
    settings,
    isSheetOpen,
    ...functions,
  }
}

export type Navigation = ReturnType<typeof useNavigation>
