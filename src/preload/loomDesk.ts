import type { EventEnvelope } from '@loomdesk/ipc'

/** The page's way into the main process. A page without it is a remote client. */
export interface LoomDesk {
  /** Resolves with the answer of the channel's handler or rejects with its error. */
  invoke(channel: string, argument?: unknown): Promise<unknown>
  /** Answers a function that ends the subscription. */
  onEvent(listener: (event: EventEnvelope) => void): () => void
  /** Calls back with each picture of the web page that stands beside the conversation. */
  onPicture(listener: (picture: ArrayBuffer) => void): () => void
  /** Answers where a file lies that a person has dropped on the page, or nothing for one that is on no disk. */
  getDroppedFilePath(file: File): Promise<string | undefined>
  /** Says that the local storage has changed there. The browser alone would save it late. */
  keepStored(key: string): void
  /** "darwin", "win32" or "linux". */
  readonly platform: string
  readonly protocolVersion: number
  /** How many window pixels a CSS pixel measured when the window was opened. */
  readonly uiZoom: number
}

declare global {
  interface Window {
    readonly loomDesk?: LoomDesk
  }
}
