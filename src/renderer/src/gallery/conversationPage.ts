import type { ProviderMessage } from '@loomdesk/engine-shared/browser'
import type { ApprovalRequest } from '@loomdesk/ipc/areas/approval'
import type { SessionSnapshot } from '@loomdesk/ipc/areas/session'
import type { bridge } from '../../../../test/support/bridge.ts'

/** What tests and benchmarks do with a conversation that fills the window. Its sessions are called "s1", "s2" and so on. */
export interface ConversationPage {
  /** The main process, of which the page shows what it is told. */
  bridge: typeof bridge
  /** Opens another session, or that one again, and answers how many milliseconds it takes until its first rows are in a picture. */
  open(messages: ProviderMessage[], isRunning: boolean, again?: string, approvals?: ApprovalRequest[]): Promise<number>
  /** Lets the main process answer the present session so. */
  store(fields: Partial<Omit<SessionSnapshot, 'active'>>, active?: Partial<SessionSnapshot['active']>): void
  /** Lets a reply grow, and begins to measure. */
  stream(piecesPerSecond: number): void
  report(): StreamReport
}

interface StreamReport {
  /** For each key, the milliseconds until it was in a picture. */
  keys: number[]
  /** How many rows the page holds. */
  rows: number
  /** For each change of the page, how many rows were drawn again. */
  drawnRows: number[]
  /** How much of the reply is on screen. */
  characters: number
}
