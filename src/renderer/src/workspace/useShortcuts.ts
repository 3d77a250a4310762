import { useEffect, useRef } from 'react'
import type { Command } from './commands.ts'
import { isGlobalShortcutTarget, shortcutFromKeyboardEvent } from './keybindings.ts'

/** Runs a command when its keys are pressed. */
export function useShortcuts(commands: readonly Command[]): void {
  const latest = useRef(commands)
  useEffect(() => {
    latest.current = commands
  })
  useEffect(() => {
    const follow = (event: KeyboardEvent) => {
      const shortcut = shortcutFromKeyboardEvent(event)
      if (!shortcut || event.defaultPrevented || !isGlobalShortcutTarget(event.target)) return
      const command = latest.current.find(({ binding }) => binding === shortcut)
      if (!command) return
      // The browser has uses of its own for some of them.
      event.preventDefault()
      command.run()
    }
    window.addEventListener('keydown', follow)
    return () => window.removeEventListener('keydown', follow)
  }, [])
}
