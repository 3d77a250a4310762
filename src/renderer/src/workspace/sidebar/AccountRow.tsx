/*
 * Draws the row that names the signed-in person and opens a menu above it with the account
 * commands. The name comes from the auth status and falls back step by step to a translated label,
 * so the row has a text even before a user is known. The email heads the menu for accounts that
 * are not local, and the zoom slider is left out for a remote client. The offline mark stands
 * outside the menu trigger, so it shows while the menu is closed.
 */
import { ChevronsUpDown, CloudOff } from 'lucide-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Icon,
  ListRow,
  StatusMark,
} from '../../components/ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { useAuth, useOrganizationId } from '../../components/account/index.ts'
import { ZoomSlider } from '../../components/settings/ZoomSlider.tsx'
import { CommandItems } from '../../contributions/CommandControls.tsx'
import { useWindowCommands } from '../../contributions/commands.ts'

/** Who is signed in, with what belongs to the person rather than to a session. */
export function AccountRow() {
  const { t } = useTranslation()
  const commands = useWindowCommands('account')
  const { status } = useAuth()
  const { isOffline } = useOrganizationId()
  const user = status?.user
  // Missing parts are filtered out, so a first name alone gets no trailing space. With neither
  // part the result is '', which is falsy and lets the fallbacks after it apply.
  const fullName = [user?.name, user?.lastName].filter(Boolean).join(' ')
  // The local account has a made-up address, which is not shown.
  const name = fullName || (!status?.local && user?.email) || t('account.local')
  return (
    <div className="flex items-center gap-1 p-2 pb-[max(8px,env(safe-area-inset-bottom))]">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <ListRow>
            <span className="min-w-0 flex-1 truncate">{name}</span>
            <Icon icon={ChevronsUpDown} size="sm" className="text-subtle" />
          </ListRow>
        </DropdownMenuTrigger>
        <DropdownMenuContent side="top" className="w-(--radix-popper-anchor-width)">
          {user && !status.local && (
            <>
              <DropdownMenuLabel className="truncate">{user.email}</DropdownMenuLabel>
              <DropdownMenuSeparator />
            </>
          )}
          <CommandItems commands={commands} />
          {!isRemoteClient && <ZoomSlider />}
        </DropdownMenuContent>
      </DropdownMenu>
      {isOffline && <StatusMark tone="warning" icon={CloudOff} label={t('team.errors.offline')} className="mx-2" />}
    </div>
  )
}
