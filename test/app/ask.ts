import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import type { Application } from '../support/application.ts'

/** Sends a request to the main process as the page of a running application does. */
export function ask<C extends ChannelName>(
  { page }: Application,
  channel: C,
  ...[input]: ChannelArguments<C>
): Promise<ChannelAnswer<C>> {
  const request = [channel, input] as const
  return page!.evaluate(([name, argument]) => window.loomDesk!.invoke(name, argument), request) as Promise<
    ChannelAnswer<C>
  >
}
