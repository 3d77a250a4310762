/*
 * Registers the two session pages and the commands that act on a session as soon as the module is
 * loaded. The module declaration adds the parameters of both views to the shared Views type.
 * Archiving and deleting first collect the endings of the session and pass them to a dialog,
 * though archiving does without the dialog when nothing is at work.
 */
import { Archive, ArchiveRestore, Pencil, Trash2 } from 'lucide-react'
import { contribute, listEndings } from '../contributions/index.ts'
import { isActive, sessionActions } from '../components/sessions/index.ts'
import { stopTurn } from '../components/sessions/stopTurn.ts'
import { StopIcon } from '../components/ui/index.ts'
import { ArchiveSessionDialog } from './ArchiveSessionDialog.tsx'
import { DeleteSessionDialog } from './DeleteSessionDialog.tsx'
// One of the two is what a start shows, so they come with the page.
import { NewSessionPage } from './NewSessionPage.tsx'
import { renameSession } from './renameSession.ts'
import { SessionPage } from './SessionPage.tsx'

declare module '../contributions/views.ts' {
  interface Views {
    session: { sessionId: string }
    newSession: { folder?: string; projectId?: string; continues?: string; openedAt?: number }
  }
}

contribute('sessions', {
  views: { session: { Page: SessionPage }, newSession: { Page: NewSessionPage } },
  sessionCommands: {
    stopAgent: {
      label: 'command.stopAgent',
      icon: StopIcon,
      shortcut: 'Mod+.',
      when: (_, { state }) => isActive(state),
      run: (_, { id }) => stopTurn(id),
    },
    renameSession: { label: 'command.renameSession', icon: Pencil, asks: true, run: renameSession },
    archiveSession: {
      label: 'command.archiveSession',
      icon: Archive,
      on: { when: (_, { archived }) => archived, label: 'command.restoreSession', icon: ArchiveRestore },
      async run({ openDialog }, session) {
        // Restoring skips the lookup, and its empty list leads straight to setArchived(id, false).
        // When archiving, a single ending is enough for the dialog, even if the session itself is
        // idle.
        const endings = session.archived ? [] : await listEndings(session, false)
        const isAtWork = isActive(session.state) || session.agentsAtWork || endings.length > 0
        if (isAtWork && !session.archived) openDialog(ArchiveSessionDialog, { session, endings })
        else await sessionActions.setArchived(session.id, !session.archived)
      },
    },
    deleteSession: {
      label: 'command.deleteSession',
      icon: Trash2,
      danger: true,
      // Unlike archiving, this opens the dialog even when the list of endings is empty.
      run: async ({ openDialog }, session) =>
        openDialog(DeleteSessionDialog, { session, endings: await listEndings(session, true) }),
    },
  },
})
