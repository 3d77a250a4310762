import { type ChannelHandlers, type ChannelName, isChannelName, parseChannelInput } from '@loomdesk/ipc'
import { withReadableError } from './readableError.ts'

/** Who asks. The window is the device "local-desktop". */
export interface RequestContext {
  deviceId: string
}

export const LOCAL_DEVICE_ID = 'local-desktop'

/** One table serves every interface, so that a check in a handler holds for all of them. */
export type HandlerTable = Partial<ChannelHandlers<RequestContext>>

type AnyHandler = (request: unknown, context: RequestContext) => unknown

/** Answers one request. No handler sees an input that its channel's schema refuses. */
export async function dispatch(
  handlers: HandlerTable,
  channel: string,
  input: unknown,
  context: RequestContext,
): Promise<unknown> {
  const handler = isChannelName(channel) ? handlers[channel] : undefined
  if (!handler) throw new Error(`No handler answers the channel "${channel}".`)
  const request = parseChannelInput(channel as ChannelName, input)
  return withReadableError(() => (handler as AnyHandler)(request, context))
}
