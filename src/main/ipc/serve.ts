import type { ChannelContract, ChannelHandlers } from '@loomdesk/ipc'

/** Who asks. The window is the device "local-desktop". */
export interface RequestContext {
  deviceId: string
  /** What a paired device may do. The window may do everything. */
  scopes?: readonly string[]
}

/** A channel with what answers it. */
export interface ServedChannel {
  contract: ChannelContract
  handle(request: unknown, context: RequestContext): unknown
}

/**
 * Puts an area's channels and their handlers together: `serve(folderChannels, { 'folder:list': () => … })`. None can be
 * forgotten, and each handler gets its input checked.
 */
export function serve<Channels extends Record<string, ChannelContract>>(
  channels: Channels,
  handlers: ChannelHandlers<Channels, RequestContext>,
): { [C in keyof Channels]: ServedChannel } {
  const served = Object.entries(channels).map(([name, contract]) => [name, { contract, handle: handlers[name] }])
  return Object.fromEntries(served) as { [C in keyof Channels]: ServedChannel }
}
