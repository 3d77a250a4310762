/*
 * A dropdown that names the folder of a new session and lets people take another from the list,
 * browse for one, or start without a message. The path belongs to the parent: a choice goes up
 * through a callback and comes back as a prop. The known folders supply the name and the rows, and
 * the path alone has to do when none of them matches.
 */
import type { WorkspaceFolder } from '@loomdesk/ipc/areas/folder'
import { ChevronDown, Folder } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { folderNameOf, samePath } from '../folders/index.ts'
import { useBackToComposer } from '../sessions/useBackToComposer.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Icon,
} from '../ui/index.ts'

interface SessionContextBarProps {
  /**
   * Need not be among the folders. Such a path gets a row of its own, put first.
   */
  path: string
  /**
   * Each path serves as the React key and the radio value of its row, so no two folders may share
   * one.
   */
  folders: readonly WorkspaceFolder[]
  /**
   * Receives the path as the chosen row spells it.
   */
  onChange(path: string): void
  /** Lets the person look for a folder that is not in the list. */
  onBrowse(): void
  /** Begins the session there before anything is said. */
  onStart(): void
}

/** Where the new session is to work. */
export function SessionContextBar({ path, folders, onChange, onBrowse, onStart }: SessionContextBarProps) {
  const { t } = useTranslation()
  const current = folders.find((folder) => samePath(folder.path, path))
  // The folder's own name wins, and one derived from the path fills in for a folder that is not
  // listed.
  const name = current?.name ?? folderNameOf(path)
  const { choosing, onCloseAutoFocus } = useBackToComposer()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          aria-label={t('newSession.folder', { folder: name })}
          className="max-w-1/2 shrink-0 px-2"
        >
          <Icon icon={Folder} className="opacity-75" />
          <span className="truncate">{name}</span>
          <Icon icon={ChevronDown} size="xs" className="opacity-75" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent className="min-w-64 sm:max-w-96" onCloseAutoFocus={onCloseAutoFocus}>
        <DropdownMenuRadioGroup value={current?.path ?? path} onValueChange={choosing(onChange)}>
          {(current ? folders : [{ path, name }, ...folders]).map((folder) => (
            <DropdownMenuRadioItem key={folder.path} value={folder.path} description={folder.path}>
              {folder.name}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuItem asks onSelect={onBrowse}>
          {t('newSession.otherFolder')}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onStart}>{t('continuation.withoutMessage')}</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
