import { useConfigValue } from '../store/index.ts'
import { invalidWorkspaceKeybindingIds, resolveWorkspaceKeybindings } from './keybindings.ts'

/** The shortcuts as the person has set them. A change counts at once everywhere, and goes back when it is not kept. */
export function useWorkspaceKeybindings() {
  const [stored, setKeybindings, loaded] = useConfigValue('workspace.keybindings', {})
  return {
    keybindings: resolveWorkspaceKeybindings(stored),
    invalidIds: invalidWorkspaceKeybindingIds(stored),
    loaded,
    setKeybindings,
  }
}
