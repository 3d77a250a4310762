import { formatError } from '@loomdesk/engine-shared/browser'
import {
  parseChannelInput,
  type ChannelAnswer,
  type ChannelName,
  type ChannelRequest,
  type EventEnvelope,
} from '@loomdesk/ipc'
import type { LoomDesk } from '../../src/preload/loomDesk.ts'
import { contracts } from './contracts.ts'

/** For each channel what it answers, or how. A function may throw what the main process would refuse. */
export type ChannelAnswers = {
  [C in ChannelName]?:
    | Exclude<ChannelAnswer<C>, Function>
    | ((request: ChannelRequest<C>) => ChannelAnswer<C> | Promise<ChannelAnswer<C>>)
}

let table: ChannelAnswers = {}
const listeners = new Set<(event: EventEnvelope) => void>()

/**
 * Stands in for the main process in component tests and in the gallery, which have it before the page's first module
 * runs. Requests are checked as the real one checks them, and a channel without an answer refuses.
 */
export const bridge = {
  /** Adds answers, or replaces earlier ones. */
  answer(answers: ChannelAnswers): void {
    table = { ...table, ...answers }
  },
  /** Plays events to the page, in order. */
  play(...events: EventEnvelope[]): void {
    for (const event of events) for (const listener of listeners) listener(structuredClone(event))
  },
  /** Forgets all answers. */
  reset(): void {
    table = {}
  },
}

const loomDesk: LoomDesk = {
  async invoke(channel, argument) {
    try {
      return await answerRequest(channel, argument)
    } catch (error) {
      // The same message as that of the window's own bridge.
      throw new Error(`Error invoking remote method '${channel}': Error: ${formatError(error)}`, { cause: error })
    }
  },
  onEvent(listener) {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
  onPicture: () => () => {},
  platform: 'linux',
  getDroppedFilePath: async () => undefined,
  keepStored: () => {},
  protocolVersion: 3,
  uiZoom: 1,
}
Object.assign(globalThis, { loomDesk })

async function answerRequest(channel: string, argument: unknown): Promise<unknown> {
  if (!Object.hasOwn(table, channel)) throw new Error(`The stand-in bridge has no answer for "${channel}"`)
  const request = parseChannelInput(channel, contracts[channel]!, argument)
  const answer: unknown = table[channel as ChannelName]
  // As over the real bridge, both sides hold copies.
  return structuredClone(typeof answer === 'function' ? await answer(request) : answer)
}
