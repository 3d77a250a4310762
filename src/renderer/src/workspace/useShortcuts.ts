import { useEffect, useRef } from 'react'
import type { Commands } from './commands.ts'
import {
  isGlobalShortcutTarget,
  shortcutFromKeyboardEvent,
  type WorkspaceKeybindingId,
  type WorkspaceKeybindings,
} from './keybindings.ts'

/** Runs a command of the window when its keys are pressed. */
export function useShortcuts(commands: Commands, keybindings: WorkspaceKeybindings): void {
  const latest = useRef({ commands, keybindings })
  useEffect(() => {
    latest.current = { commands, keybindings }
  })
  useEffect(() => {
    const follow = (event: KeyboardEvent) => {
      const shortcut = shortcutFromKeyboardEvent(event)
      if (!shortcut || event.defaultPrevented || !isGlobalShortcutTarget(event.target)) return
      const { commands, keybindings } = latest.current
      const ids = Object.keys(keybindings) as WorkspaceKeybindingId[]
      const id = ids.find((id) => keybindings[id] === shortcut)
      const command = id && commands[id]
      if (!command) return
      // The browser has uses of its own for some of them.
      event.preventDefault()
      command.run()
    }
    window.addEventListener('keydown', follow)
    return () => window.removeEventListener('keydown', follow)
  }, [])
}
