import { Store, storePerKey, useStore } from '../../store/index.ts'
import type { Emulator } from './emulator.ts'

export interface TerminalTab {
  readonly emulator: Emulator
  /** What runs in it. Unknown at first. */
  readonly program?: string
  readonly hasEnded?: boolean
}

interface SessionTerminals {
  readonly tabs: readonly TerminalTab[]
  /** The one on screen. */
  readonly active?: Emulator
}

/** The terminals of each session, in the order in which they were opened. They live as long as the page. */
export const terminalsOf = storePerKey(() => new Store<SessionTerminals>({ tabs: [] }))

/** Puts the cursor into the terminal on screen. A new one takes it by itself. */
export function focusTerminal(sessionId: string): void {
  terminalsOf(sessionId).getState().active?.focus()
}

/** Whether any program of a terminal would end with the session's work. */
export function useHasTerminals(sessionId: string): boolean {
  return useStore(terminalsOf(sessionId), ({ tabs }) => tabs.some(({ hasEnded }) => !hasEnded))
}
