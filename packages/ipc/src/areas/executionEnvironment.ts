/*
 * Declares a single request, which takes no input and answers with a list of execution
 * environments, and adds it to the shared contract of channels.
 */
import type { ExecutionEnvironment } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'

export const executionEnvironmentChannels = {
  'executionEnvironment:list': channel({ permission: LOCAL, remote: 'host:capabilities' }, z.undefined()).answers<
    ExecutionEnvironment[]
  >(),
} satisfies ChannelArea<'executionEnvironment'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof executionEnvironmentChannels> {}
}
