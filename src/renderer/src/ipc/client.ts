import type { ChannelAnswer, ChannelArguments, ChannelName, EventEnvelope } from '@loomdesk/ipc'
import { parseLocalizedError, withoutMark } from '@loomdesk/ipc/page'
import { i18n } from '../i18n/index.ts'
import { resolveTransport } from './transport.ts'

/** What the main process refuses, in the person's language. */
export class Refusal extends Error {
  override readonly name = 'Refusal'
  /** The key of its text, for whoever has to tell refusals apart. */
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

/** Asks the main process. It fails with a message for the person, as a `Refusal` where that has a translation. */
export async function invoke<C extends ChannelName>(
  channel: C,
  ...[input]: ChannelArguments<C>
): Promise<ChannelAnswer<C>> {
  try {
    return await resolveTransport().invoke(channel, input)
  } catch (error) {
    if (!(error instanceof Error)) throw error
    // Removes the prefix that the window puts before the message of the main process.
    error.message = error.message.replace(/^Error invoking remote method '[^']*': (Error: )?/, '')
    throw readRefusal(error.message, error) ?? error
  }
}

/** Puts a message of the main process that came by another way than an answer into the person's language, if it can be. */
export function translateMessage(message: string): string {
  return readRefusal(message)?.message ?? message
}

function readRefusal(message: string, cause?: unknown): Refusal | undefined {
  const marker = parseLocalizedError(message)
  if (!marker) return undefined
  const defaultValue = withoutMark(message)
  return new Refusal(marker.key, i18n.t(marker.key, { defaultValue, ...marker.params }), cause)
}

/** Every event of the main process, in order. Answers a function that ends the subscription. */
export function onEvent(listener: (event: EventEnvelope) => void): () => void {
  return resolveTransport().onEvent(listener)
}

/** Called when events may have been missed, so that stores read their state again. */
export function onReconnect(listener: () => void): () => void {
  return resolveTransport().onReconnect(listener)
}

/** Pictures of the web page that the window shows. Pages elsewhere get none. */
export function onPicture(listener: (picture: ArrayBuffer) => void): () => void {
  return window.loomDesk?.onPicture(listener) ?? (() => {})
}

/** Answers where a file lies that a person has dropped on the window. Pages elsewhere never know. */
export async function getDroppedFilePath(file: File): Promise<string | undefined> {
  return window.loomDesk?.getDroppedFilePath(file)
}

/** Whether the page runs outside the application's window. */
export const isRemoteClient = typeof window === 'undefined' || !window.loomDesk
const platform = isRemoteClient ? undefined : window.loomDesk?.platform
export const isMac = platform === 'darwin'
export const isWindows = platform === 'win32'
