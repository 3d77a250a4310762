import type { SessionSummary } from '@loomdesk/ipc/areas/session'
import type { LucideIcon } from 'lucide-react'
import { useContext } from 'react'
import { tellFailure } from '../store/index.ts'
import { useTranslation } from '../i18n/index.ts'
import { isMac } from '../ipc/index.ts'
import { CircumstancesContext, useWorkbench } from './workbench.ts'
import { contributed, type CommandOf, type PanelTab, type WindowCommand } from './registry.ts'
import { useAvailable } from './availability.ts'
import { formatKeybinding } from './keybindings.ts'
import { useWorkspaceKeybindings } from './useWorkspaceKeybindings.ts'

/** Something that a person can have done now. Menus, buttons, shortcuts and the palette all show the same one. */
export interface Command {
  id: string
  label: string
  icon: LucideIcon
  /** The keys that run it. */
  binding: string | null
  /** The keys as people write them. */
  shortcut?: string
  /** It takes something away for good. */
  danger: boolean
  /** It asks for more before it does anything. */
  asks: boolean
  /** Few people need it, or not often. */
  isRare: boolean
  order: number
  run(): void
}

/** What can be done in the window. With a place, only what stands there. */
export function useWindowCommands(place?: NonNullable<WindowCommand['in']>[number]): Command[] {
  const commands = listWindowCommands()
  return useDescribed(place ? commands.filter((command) => command.in?.includes(place)) : commands)
}

/** A command of the window by its id, while it can be used. */
export function useWindowCommand(id: string): Command | undefined {
  return useDescribed(listWindowCommands().filter((command) => command.id === id))[0]
}

function listWindowCommands() {
  return contributed().flatMap(({ commands, panelTabs = [] }) => [
    ...withIds(commands),
    ...panelTabs.filter(({ hasOwnCommand }) => !hasOwnCommand).map(describeTab),
  ])
}

/** What can be done with a session. */
export function useSessionCommands(session: SessionSummary | null): Command[] {
  const commands = contributed().flatMap(({ sessionCommands }) => withIds(sessionCommands))
  return useDescribed(session ? commands : [], session!)
}

/** Every tab of the panel is found by its name, also while it is not offered there. */
function describeTab({ id, label, icon, permission, accountService, windowOnly }: PanelTab) {
  const command: WindowCommand = {
    label,
    icon,
    permission,
    accountService,
    windowOnly,
    when: ({ session }) => session !== null,
    run: ({ openPanel }) => openPanel(id),
  }
  return { ...command, id: `panel.${id}` }
}

function withIds<Definition>(definitions: Readonly<Record<string, Definition>> = {}) {
  return Object.entries(definitions).map(([id, definition]) => ({ ...definition, id }))
}

function useDescribed<Given extends unknown[]>(
  definitions: readonly (CommandOf<Given> & { id: string })[],
  ...given: Given
): Command[] {
  const { t } = useTranslation()
  const { active } = useWorkspaceKeybindings()
  const now = useContext(CircumstancesContext)
  const workbench = useWorkbench()
  const described = useAvailable(definitions, ...given).map((definition) => {
    const { id, danger = false, asks = false, isRare = false, order = 0, on, run } = definition
    const { label, icon } = { ...definition, ...(on?.when(now, ...given) && on) }
    const binding = active[id] ?? null
    return {
      id,
      label: t(label),
      icon,
      binding,
      shortcut: formatKeybinding(binding, isMac) || undefined,
      danger,
      asks,
      isRare,
      order,
      run: () =>
        void tellFailure(
          attempt(() => run(workbench, ...given)),
          t('command.failed', { command: t(label) }),
        ),
    }
  })
  return described.toSorted((a, b) => Number(a.danger) - Number(b.danger) || a.order - b.order)
}

/** A function that throws fails like one that rejects. */
async function attempt(work: () => unknown): Promise<void> {
  await work()
}
