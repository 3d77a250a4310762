import type { ProviderMessage } from '@loomdesk/engine-shared/browser'

/** What a benchmark does with a conversation that fills the window. */
export interface ConversationPage {
  /** Answers how many milliseconds it takes until the first rows are in a picture. */
  open(messages: ProviderMessage[], isRunning: boolean): Promise<number>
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
