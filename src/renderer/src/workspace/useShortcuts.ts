import { useEffect, useRef } from 'react'
import type { Command } from '../contributions/commands.ts'
import { isGlobalShortcutTarget, isTextKeyOfMac, shortcutFromKeyboardEvent } from '../contributions/keybindings.ts'
import { isMac } from '../ipc/index.ts'

/** Runs a command when its keys are pressed. */
export function useShortcuts(commands: readonly Command[]): void {
  const latest = useRef(commands)
  useEffect(() => {
    latest.current = commands
  })
  useEffect(() => {
    const follow = (event: KeyboardEvent) => {
      const shortcut = shortcutFromKeyboardEvent(event)
      if (!shortcut || event.defaultPrevented || (isMac && isTextKeyOfMac(event))) return
      const command = isGlobalShortcutTarget(event.target)
        ? latest.current.find(({ binding }) => binding === shortcut)
        : undefined
      if (!command) return
      event.preventDefault()
      command.run()
    }
    // Before those that listen to the window, such as the keys for the size of the interface.
    document.addEventListener('keydown', follow)
    return () => document.removeEventListener('keydown', follow)
  }, [])
}
