import { useConfigValue } from '../store/index.ts'
import { contributed } from './registry.ts'
import { invalidWorkspaceKeybindingIds, preferOwnKeybindings, resolveWorkspaceKeybindings } from './keybindings.ts'

/** The shortcuts as the person has set them. A change counts at once everywhere, and goes back when it is not kept. */
export function useWorkspaceKeybindings() {
  const [stored, setKeybindings, loaded] = useConfigValue('workspace.keybindings', {})
  const commands = listShortcuts()
  const defaults = Object.fromEntries(commands.map(({ id, shortcut }) => [id, shortcut]))
  const keybindings = resolveWorkspaceKeybindings(stored, defaults)
  return {
    /** The commands that have a shortcut, each with the name that it goes by. */
    commands,
    defaults,
    /** As they are set, also where two commands have the same one. */
    keybindings,
    /** The keys that run each command. */
    active: preferOwnKeybindings(keybindings, defaults),
    invalidIds: invalidWorkspaceKeybindingIds(stored, defaults),
    loaded,
    setKeybindings,
  }
}

function listShortcuts() {
  return contributed()
    .flatMap(({ commands, sessionCommands }) => Object.entries({ ...commands, ...sessionCommands }))
    .flatMap(([id, { label, shortcut }]) => (shortcut === undefined ? [] : [{ id, label, shortcut }]))
}
