import { useMemo, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useFolders } from '../../components/folders/index.ts'
import { useSelectedSessionId, useSessions } from '../../components/sessions/index.ts'
import { CommandButton, CommandIconButton } from '../CommandControls.tsx'
import type { Commands } from '../commands.ts'
import { AccountRow } from './AccountRow.tsx'
import { GroupDialogs, type GroupDialog } from './GroupDialogs.tsx'
import { SessionList } from './SessionList.tsx'
import { groupSessions } from './sidebarRows.ts'
import { useArrangement } from './useArrangement.ts'

interface SessionSidebarProps {
  commands: Commands
  showsArchived: boolean
  /** Whether the selected session is what the person sees. */
  isSessionOpen: boolean
  onSelectSession(sessionId: string): void
  onNewSession(folder: string): void
}

/** All sessions by folder, the way to a new one, and the account. */
export function SessionSidebar({
  commands,
  showsArchived,
  isSessionOpen,
  onSelectSession,
  onNewSession,
}: SessionSidebarProps) {
  const { t } = useTranslation()
  const sessions = useSessions()
  const selectedSessionId = useSelectedSessionId()
  const { folders } = useFolders()
  const arrangement = useArrangement()
  const [dialog, setDialog] = useState<GroupDialog>()

  const { sections, assigned, order, folderProperties } = arrangement
  const groups = useMemo(() => {
    const shown = sessions.filter(({ archived }) => archived === showsArchived)
    const all = groupSessions({ folders, sessions: shown, sections, assigned, order, folderProperties })
    return showsArchived ? all.filter((group) => group.sessions.length > 0) : all
  }, [sessions, showsArchived, folders, sections, assigned, order, folderProperties])

  return (
    <aside aria-label={t('sidebar.label')} className="flex h-full flex-col">
      <div className="flex items-center gap-1 px-2">
        <CommandButton command={commands.newSession} variant="secondary" className="min-w-0 flex-1" />
        <CommandIconButton command={commands.commandPalette} />
      </div>
      <div className="mt-3 flex h-control shrink-0 items-center pr-2 pl-4">
        <h3 className="min-w-0 flex-1 truncate text-secondary text-muted">
          {showsArchived ? t('sidebar.archivedSessions') : t('sidebar.sessions')}
        </h3>
        <CommandIconButton
          command={commands.archived}
          size="sm"
          aria-pressed={showsArchived}
          className="aria-pressed:bg-fg/10 aria-pressed:text-fg"
        />
        <CommandIconButton command={commands.addFolder} size="sm" />
      </div>
      <div className="min-h-0 flex-1">
        <SessionList
          groups={groups}
          selectedSessionId={isSessionOpen ? selectedSessionId : null}
          showsArchived={showsArchived}
          arrangement={arrangement}
          onSelectSession={onSelectSession}
          onNewSession={onNewSession}
          onOpenDialog={setDialog}
        />
      </div>
      <div className="border-t border-border">
        <AccountRow commands={commands} />
      </div>
      <GroupDialogs dialog={dialog} arrangement={arrangement} onClose={() => setDialog(undefined)} />
    </aside>
  )
}
