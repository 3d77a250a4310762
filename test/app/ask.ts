import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import type { LoomDesk } from '../../src/preload/loomDesk.ts'
import type { Application } from '../support/application.ts'

/** Sends a request to the main process as the page of a running application does. */
export function ask<C extends ChannelName>(
  { page }: Application,
  channel: C,
  ...[input]: ChannelArguments<C>
): Promise<ChannelAnswer<C>> {
  const request = [channel, input] as const
  return page!.evaluate(([name, argument]) => {
    const { loomDesk } = globalThis as unknown as { loomDesk: LoomDesk }
    return loomDesk.invoke(name, argument)
  }, request) as Promise<ChannelAnswer<C>>
}
