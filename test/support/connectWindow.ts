import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { createDispatch, LOCAL_DEVICE_ID, type ServedChannel } from '../../src/main/ipc/index.ts'

type Needs = Parameters<typeof createDispatch>[0]

/** Answers the window's way to ask services. The person may do everything, unless `permissions` says otherwise. */
export function connectWindow(
  channels: Record<string, ServedChannel>,
  permissions: Needs['permissions'] = { requirePermission: async () => {} },
) {
  const dispatch = createDispatch({ channels, permissions, log: { warn() {} } })
  return <C extends ChannelName>(channel: C, ...[input]: ChannelArguments<C>) =>
    dispatch(channel, input, { deviceId: LOCAL_DEVICE_ID }) as Promise<ChannelAnswer<C>>
}
