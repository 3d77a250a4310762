import type { ExecutionEnvironment } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, type ChannelArea } from '../channel.ts'

export const executionEnvironmentChannels = {
  'executionEnvironment:list': channel(LOCAL, z.undefined()).answers<ExecutionEnvironment[]>(),
} satisfies ChannelArea<'executionEnvironment'>
