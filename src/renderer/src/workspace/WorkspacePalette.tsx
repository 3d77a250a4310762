/*
 * Turns sessions, projects, commands and settings sections into one shape of entry, grouped for
 * CommandPalette. Each entry carries its own run function, so the palette need not know what it
 * opens: sessions, projects and sections go through the workbench, while commands keep the run
 * they came with.
 */
import { FolderKanban, MessageSquare } from 'lucide-react'
import { useContext } from 'react'
import { CircumstancesContext, useWorkbench, type DialogProps } from '../contributions/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { folderNameOf } from '../components/folders/index.ts'
import { useOrganizationId } from '../components/account/index.ts'
import { isArchived, useProjects } from '../components/projects/index.ts'
import { isAutomationRun, useSessions } from '../components/sessions/index.ts'
import { useSections } from '../components/settings/useSections.ts'
import type { PaletteCommand } from '../contributions/PaletteDialog.tsx'
import { useSessionCommands, useWindowCommands, type Command } from '../contributions/commands.ts'
import { CommandPalette } from './CommandPalette.tsx'
import { findItemKind } from './panelTabs.ts'
import { findOwnItem } from './useNavigation.ts'

/** Every session, project and command of the window, found by typing. */
export function WorkspacePalette({ onClose }: DialogProps) {
  const { t } = useTranslation()
  const sessions = useSessions()
  const { session } = useContext(CircumstancesContext)
  const { openSession, openProjectItem, openView } = useWorkbench()
  const { organizationId } = useOrganizationId()
  const { projects } = useProjects(organizationId)
  // The palette is already open, so the command that opens it is left out.
  const windowCommands = useWindowCommands().filter(({ id }) => id !== 'commandPalette')
  const sessionCommands = useSessionCommands(session)
  const sections = useSections()
  /** What a section of the settings holds, also where a command of its name leads to it. */
  const describeSection = (id: string) => {
    // An id that names no section gives undefined, which leaves an ordinary command without a
    // detail.
    const section = sections.find((one) => one.id === id)
    return section && t(`settings.holds.${section.id}`)
  }
  // Sessions that are not archived come first, as false counts 0 and true 1; on a tie the
  // difference is 0 and || goes on to the newest update. So an archived session updated at 900
  // still follows an open one updated at 100. A section whose id is also a window command is
  // dropped from the last group, or it would be listed twice.
  return (
    <CommandPalette
      open
      onOpenChange={onClose}
      groups={[
        {
          heading: t('palette.sessions'),
          preview: 5,
          commands: sessions
            .filter((listed) => !isAutomationRun(listed))
            .toSorted((a, b) => Number(a.archived) - Number(b.archived) || b.updatedAt - a.updatedAt)
            .map((listed) => {
              const { id, title, projectPath } = listed
              const item = findOwnItem(listed)
              return {
                id,
                label: title,
                detail: folderNameOf(projectPath),
                icon: (item && findItemKind(item)?.icon) ?? MessageSquare,
                // A session that has an item of its own opens as that item, whose icon it also
                // shows.
                run: () => (item ? openProjectItem(item) : openSession(id)),
              }
            }),
        },
        {
          heading: t('palette.projects'),
          preview: 3,
          commands: projects
            .filter((project) => !isArchived(project))
            .map(({ id, title, repoPath }) => ({
              id: `project:${id}`,
              label: title,
              detail: repoPath ? folderNameOf(repoPath) : undefined,
              icon: FolderKanban,
              // A project is an item of itself, so both ids are the same.
              run: () => openProjectItem({ kind: 'project', projectId: id, id }),
            })),
        },
        {
          heading: t('palette.commands'),
          commands: [
            ...windowCommands.map((command) => ({ ...toPaletteCommand(command), detail: describeSection(command.id) })),
            ...sessionCommands.map(toPaletteCommand),
          ],
        },
        {
          heading: t('settings.navigation'),
          preview: 0,
          commands: sections
            .filter(({ id }) => !windowCommands.some((command) => command.id === id))
            .map(({ id, icon }) => ({
              id: `settings:${id}`,
              label: t(`settings.${id}`),
              detail: describeSection(id),
              icon,
              run: () => openView('settings', { section: id }),
            })),
        },
      ]}
    />
  )
}

/**
 * The prefix keeps a command's id apart from the bare session ids and the 'project:' and
 * 'settings:' ones in the same palette. A command that asks first gets an ellipsis: id 'x' with
 * label 'Close' becomes 'command:x' and 'Close…'. The flag itself is not passed on.
 */
function toPaletteCommand({ id, label, asks, ...command }: Command): PaletteCommand {
  return { id: `command:${id}`, label: asks ? `${label}…` : label, ...command }
}
