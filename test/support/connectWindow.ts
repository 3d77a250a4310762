import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { createDispatch, LOCAL_DEVICE_ID, type ServedChannel } from '../../src/main/ipc/index.ts'

/** Answers the window's way to ask services, for a person who may do everything. */
export function connectWindow(channels: Record<string, ServedChannel>) {
  const permissions = { requirePermission: async () => {} }
  const dispatch = createDispatch({ channels, permissions, log: { warn() {} } })
  return <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
}
