import type { ChannelAnswer, ChannelArguments, ChannelName, EventEnvelope } from '@loomdesk/ipc'
import { parseLocalizedError } from '@loomdesk/ipc/page'
import { i18n } from '../i18n/index.ts'
import { resolveTransport } from './transport.ts'

/** Asks the main process. What it refuses is thrown in the person's language when the refusal has a translation. */
export async function invoke<C extends ChannelName>(
  channel: C,
  ...[input]: ChannelArguments<C>
): Promise<ChannelAnswer<C>> {
  try {
    return await resolveTransport().invoke(channel, input)
  } catch (error) {
    throw translate(error)
  }
}

/** Every event of the main process, in order. Answers a function that ends the subscription. */
export function onEvent(listener: (event: EventEnvelope) => void): () => void {
  return resolveTransport().onEvent(listener)
}

/** Called when events may have been missed, so that stores read their state again. */
export function onReconnect(listener: () => void): () => void {
  return resolveTransport().onReconnect(listener)
}

/** Whether the page runs outside the application's window. */
export const isRemoteClient = typeof window === 'undefined' || !window.loomDesk
const platform = isRemoteClient ? undefined : window.loomDesk?.platform
export const isMac = platform === 'darwin'

function translate(error: unknown): unknown {
  const marker = error instanceof Error && parseLocalizedError(error.message)
  if (!marker) return error
  const defaultValue = error.message.replace(/ ?⟦.*⟧/s, '')
  return new Error(i18n.t(marker.key, { defaultValue, ...marker.params }), { cause: error })
}
