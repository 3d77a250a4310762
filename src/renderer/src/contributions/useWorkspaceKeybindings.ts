import { useConfigValue } from '../store/index.ts'
import { contributed } from './registry.ts'
import { invalidWorkspaceKeybindingIds, resolveWorkspaceKeybindings } from './keybindings.ts'

/** The shortcuts as the person has set them. A change counts at once everywhere, and goes back when it is not kept. */
export function useWorkspaceKeybindings() {
  const [stored, setKeybindings, loaded] = useConfigValue('workspace.keybindings', {})
  const commands = listShortcuts()
  const defaults = Object.fromEntries(commands.map(({ id, shortcut }) => [id, shortcut]))
  return {
    /** The commands that have a shortcut, each with the name that it goes by. */
    commands,
    defaults,
    keybindings: resolveWorkspaceKeybindings(stored, defaults),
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
