import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import { MessageSquare } from 'lucide-react'
import { useTranslation } from '../i18n/index.ts'
import { folderNameOf } from '../components/folders/index.ts'
import { useSessions } from '../components/sessions/index.ts'
import { CommandPalette, type PaletteCommand } from './CommandPalette.tsx'
import type { Command, Commands } from './commands.ts'
import { useSessionCommands } from './useSessionCommands.ts'

interface WorkspacePaletteProps {
  open: boolean
  onOpenChange(open: boolean): void
  commands: Commands
  openedSession: SessionSummary | null
  onSelectSession(sessionId: string): void
}

/** Every session and every command of the window, found by typing. */
export function WorkspacePalette({ open, ...rest }: WorkspacePaletteProps) {
  return open && <OpenWorkspacePalette {...rest} />
}

function OpenWorkspacePalette({
  onOpenChange,
  commands,
  openedSession,
  onSelectSession,
}: Omit<WorkspacePaletteProps, 'open'>) {
  const { t } = useTranslation()
  const sessions = useSessions()
  const commandsOf = useSessionCommands()
  const { commandPalette: _, ...others } = commands
  return (
    <CommandPalette
      open
      onOpenChange={onOpenChange}
      groups={[
        {
          heading: t('palette.sessions'),
          preview: 5,
          commands: sessions
            .toSorted((a, b) => Number(a.archived) - Number(b.archived) || b.updatedAt - a.updatedAt)
            .map(({ id, title, projectPath }) => ({
              id,
              label: title,
              detail: folderNameOf(projectPath),
              icon: MessageSquare,
              run: () => onSelectSession(id),
            })),
        },
        {
          heading: t('palette.commands'),
          commands: [...listCommands(others), ...(openedSession ? listCommands(commandsOf(openedSession)) : [])],
        },
      ]}
    />
  )
}

function listCommands(commands: Record<string, Command | undefined>): PaletteCommand[] {
  return Object.entries(commands).flatMap(([id, command]) => (command ? [{ id: `command:${id}`, ...command }] : []))
}
