import { LOCAL, parseChannelInput } from '@loomdesk/ipc'
import type { PermissionCode } from '@loomdesk/access'
import { isRecord } from '@loomdesk/engine-shared'
import type { Logger } from '../platform/index.ts'
import { withReadableError } from './readableError.ts'
import { assertRemoteAccess } from './remoteAccess.ts'
import type { RequestContext, ServedChannel } from './serve.ts'

export const LOCAL_DEVICE_ID = 'local-desktop'

interface DispatchNeeds {
  channels: Readonly<Record<string, ServedChannel>>
  permissions: { requirePermission(permission: PermissionCode, sessionId?: string): Promise<void> }
  log: Pick<Logger, 'warn'>
}

/** Answers a request to any channel, as the interfaces send it. */
export type Dispatch = (channel: string, input: unknown, context: RequestContext) => Promise<unknown>

/**
 * The one way into the services, for every interface. What a channel's contract declares holds here: no handler sees an
 * input that the schema refuses, a device without the scopes, or a person whose role lacks the permission.
 */
export function createDispatch({ channels, permissions, log }: DispatchNeeds): Dispatch {
  return async (channel, input, context) => {
    // The name comes from outside and may be anything, "toString" included.
    const served = Object.hasOwn(channels, channel) ? channels[channel] : undefined
    if (!served) throw new Error(`No handler answers the channel "${channel}".`)
    const { contract, handle } = served
    if (context.deviceId !== LOCAL_DEVICE_ID) assertRemoteAccess(channel, contract, input, context.scopes)
    const request = parseChannelInput(channel, contract, input)
    return withReadableError(channel, log, async () => {
      if (contract.permission !== LOCAL) await permissions.requirePermission(contract.permission, sessionOf(request))
      return handle(request, context)
    })
  }
}

function sessionOf(request: unknown): string | undefined {
  return isRecord(request) && typeof request.sessionId === 'string' ? request.sessionId : undefined
}
