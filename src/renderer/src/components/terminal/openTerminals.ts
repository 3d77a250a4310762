/*
 * Opens, restores, chooses and closes the terminals of a session by changing its store of tabs and
 * active emulator. New and restored ones take the same path and differ in whether a
 * pseudo-terminal is already given. Emulators report back through callbacks that update their tab,
 * and a session that closes takes its terminals with it.
 */
import type { OpenTerminal } from '@loomdesk/ipc/areas/pty'
import { i18n } from '../../i18n/index.ts'
import { invoke, onEvent } from '../../ipc/index.ts'
import { tellFailure } from '../../store/index.ts'
import { Emulator } from './emulator.ts'
import { focusTerminal, terminalsOf, type TerminalTab } from './sessionTerminals.ts'

/** Opens a shell in the session's folder, in a tab of its own, with the cursor in it. */
export function openTerminal(sessionId: string): void {
  addTerminal(sessionId).focus()
}

/** Shows what was opened in an earlier page, and has gone on since. */
export function restoreTerminals(terminals: readonly OpenTerminal[]): void {
  for (const { sessionId, ptyId, program } of terminals) addTerminal(sessionId, { ptyId, program })
}

function addTerminal(sessionId: string, { ptyId, program }: Partial<OpenTerminal> = {}): Emulator {
  const terminals = terminalsOf(sessionId)
  // Reads the current state at each call, so changes to other tabs are kept. For a tab already
  // closed, it matches nothing.
  const change = (changes: Partial<TerminalTab>) => {
    const { tabs, active } = terminals.getState()
    terminals.set({ active, tabs: tabs.map((tab) => (tab.emulator === emulator ? { ...tab, ...changes } : tab)) })
  }
  const emulator = new Emulator({
    ptyId,
    spawn: (cols, rows) => invoke('pty:spawn', { sessionId, cols, rows }),
    onProgram: (program) => change({ program }),
    onExit: () => change({ hasEnded: true }),
  })
  // Without a program the key is left out, and the row shows its general name.
  const tab = { emulator, ...(program && { program }) }
  // The newest becomes active, so after restoring several, the last one is shown.
  terminals.set({ tabs: [...terminals.getState().tabs, tab], active: emulator })
  return emulator
}

export function chooseTerminal(sessionId: string, active: Emulator): void {
  terminalsOf(sessionId).set({ ...terminalsOf(sessionId).getState(), active })
  active.focus()
}

/** Ends what runs in it. Its neighbour takes its place. */
export function closeTerminal(sessionId: string, emulator: Emulator): void {
  const { tabs, active } = terminalsOf(sessionId).getState()
  const index = tabs.findIndex((tab) => tab.emulator === emulator)
  const left = tabs.toSpliced(index, 1)
  // Closing B of A, B, C gives C; closing C gives B; closing the sole tab gives undefined.
  const neighbour = left[Math.min(index, left.length - 1)]?.emulator
  terminalsOf(sessionId).set({ tabs: left, active: active === emulator ? neighbour : active })
  focusTerminal(sessionId)
  // Comes after the store has changed, so the tab vanishes without waiting for the program to end.
  void tellFailure(emulator.dispose(), i18n.t('terminal.closeFailed'))
}

onEvent(({ kind, sessionId, payload }) => {
  if (kind !== 'session-state' || payload.state !== 'closed') return
  // Closing replaces the array instead of changing it, so this loop still reaches every tab.
  for (const { emulator } of terminalsOf(sessionId).getState().tabs) closeTerminal(sessionId, emulator)
})
