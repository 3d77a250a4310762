/*
 * Fills the header strip of an open session with its title, the name of its folder and a menu. It
 * returns a fragment, so the strip around it lays the pieces out in one row, and the automatic
 * margin on the menu's button pushes that button and what follows to the far end. The menu holds
 * the session's own entries with the window's commands after a separator.
 */
import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { Ellipsis } from 'lucide-react'
import { useContext } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  IconButton,
} from '../components/ui/index.ts'
import { CircumstancesContext } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { folderNameOf } from '../components/folders/index.ts'
import { CommandIconButton, CommandItems } from '../contributions/CommandControls.tsx'
import { useWindowCommands } from '../contributions/commands.ts'
import { useHasRoomForPanel } from '../contributions/useIsPhone.ts'
import { SessionMenuItems } from './sidebar/SessionRow.tsx'
import { panelToggleId } from './useToggleFocus.ts'

/** The name of the open session, its folder, and its menu. */
export function SessionHeader({ session }: { session: SessionSummary }) {
  const { t } = useTranslation()
  const { isPanelOpen } = useContext(CircumstancesContext)
  // The panel's button is left out only when the panel is open and there is room for it. An open
  // panel without room still gets the button here, as does a closed one.
  const hasRoom = useHasRoomForPanel()
  const windowCommands = useWindowCommands('session')
  return (
    <>
      <h1 className="truncate pl-2 font-semibold" title={session.title}>
        {session.title}
      </h1>
      <span
        className="max-w-1/3 shrink-0 truncate px-2 text-secondary text-muted max-sm:hidden"
        title={session.projectPath}
      >
        {folderNameOf(session.projectPath)}
      </span>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon={Ellipsis} label={t('workspace.more')} className="ml-auto" />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <SessionMenuItems session={session}>
            <DropdownMenuSeparator />
            <CommandItems commands={windowCommands} />
          </SessionMenuItems>
        </DropdownMenuContent>
      </DropdownMenu>
      {!(isPanelOpen && hasRoom) && <CommandIconButton command="panel" id={panelToggleId} />}
    </>
  )
}
