/*
 * Shows a session's terminals as tabs with the active one below, and ties them to the panel and
 * the composer. Tabs and active emulator come from the session's store; the row reports ids, which
 * are turned back into emulators before the store's functions are called.
 */
import { useEffect, type KeyboardEvent } from 'react'
import { useWorkbench } from '../../contributions/index.ts'
import { useStore } from '../../store/index.ts'
import { shortcutFromKeyboardEvent } from '../../contributions/keybindings.ts'
import { useWorkspaceKeybindings } from '../../contributions/useWorkspaceKeybindings.ts'
import { focusComposer } from '../sessions/focusComposer.ts'
import type { Emulator } from './emulator.ts'
import { PtyTerminal } from './PtyTerminal.tsx'
import { restored } from './restoredTerminals.ts'
import { focusTerminal, terminalsOf } from './sessionTerminals.ts'
import { TerminalTabs } from './TerminalTabs.tsx'
import { chooseTerminal, closeTerminal, openTerminal } from './openTerminals.ts'

/** The terminals of a session, one at a time. The first opens with it. */
export function TerminalView({ sessionId }: { sessionId: string }) {
  const { togglePanel } = useWorkbench()
  const { active: keybindings } = useWorkspaceKeybindings()
  const { tabs, active } = useStore(terminalsOf(sessionId))

  useEffect(() => {
    let isShown = true
    const begin = async () => {
      // Without this wait, the list could look empty while earlier terminals are still being
      // restored, and a needless shell would open beside them.
      await restored
      // The view may have gone or changed its session during the wait.
      if (!isShown) return
      // Reads the store afresh, because the tabs of this render date from before the wait.
      if (terminalsOf(sessionId).getState().tabs.length === 0) openTerminal(sessionId)
      else if (wasOpenedByPointer()) focusTerminal(sessionId)
    }
    void begin()
    return () => void (isShown = false)
  }, [sessionId])

  // The ids in the row are made from these same tabs, so there is a match.
  const find = (id: string) => tabs.find(({ emulator }) => emulator.id === id)!.emulator

  const close = (emulator: Emulator) => {
    closeTerminal(sessionId, emulator)
    // These tabs are from the render before the closing and still count the closed one: a length
    // of 1 means that none is left.
    if (tabs.length > 1) return
    togglePanel()
    focusComposer(sessionId)
  }

  /** Every other key is for the program. */
  const leave = (event: KeyboardEvent) => {
    // Runs in the capture phase, so the shortcut is stopped before the terminal gets it. With no
    // shortcut set, every key passes.
    if (!keybindings.terminal || shortcutFromKeyboardEvent(event.nativeEvent) !== keybindings.terminal) return
    event.preventDefault()
    event.stopPropagation()
    focusComposer(sessionId)
  }

  return (
    <div className="flex h-full flex-col bg-canvas">
      <TerminalTabs
        tabs={tabs.map(({ emulator, ...tab }) => ({ ...tab, id: emulator.id }))}
        active={active?.id}
        onChoose={(id) => chooseTerminal(sessionId, find(id))}
        onClose={(id) => close(find(id))}
        onOpen={() => openTerminal(sessionId)}
      />
      <div className="min-h-0 flex-1" onKeyDownCapture={leave}>
        {active && <PtyTerminal key={active.id} emulator={active} />}
      </div>
    </div>
  )
}

/** Whoever goes through tabs or sessions by keyboard is not caught in the terminal on the way. */
function wasOpenedByPointer(): boolean {
  // Focus anywhere but on the body or inside an aside stays where it is.
  const { activeElement, documentElement } = document
  return documentElement.dataset.focusSource === 'pointer' && activeElement?.matches('body, aside *') === true
}
