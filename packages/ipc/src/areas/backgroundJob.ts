import type { BackgroundJobLog, BackgroundJobSummary } from '@loomdesk/engine-shared/browser'
import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

export type {
  BackgroundJobLog,
  BackgroundJobStatus,
  BackgroundJobSummary,
  CompletionMode,
} from '@loomdesk/engine-shared/browser'

const CompletionMode = z.enum(['notify', 'pending', 'auto'])

/** What the person has chosen for the jobs that would wait for the next message. */
export const completionMode = setting('backgroundJobs.completionMode', { schema: CompletionMode, travels: 'value' })

/** What a job runs, and how. Agents have the same choices, which their tool describes. */
export const BackgroundJobStartInput = z.strictObject({
  sessionId: z.string().min(1),
  name: z.string().trim().min(1).max(200),
  command: z
    .string()
    .refine((text) => text.trim() !== '', 'The command is empty.')
    .optional(),
  args: z.array(z.string()).optional(),
  kind: z.enum(['local', 'ssh', 'ssh-watch']).default('local'),
  host: z.string().min(1).optional(),
  remoteCwd: z.string().min(1).optional(),
  tmuxSession: z
    .string()
    .regex(/^[\w-]{1,64}$/)
    .optional(),
  exitCodePath: z.string().min(1).optional(),
  logPath: z.string().min(1).optional(),
  timeoutMs: z.number().int().positive().optional(),
  sandboxMode: z.enum(['off', 'required']).optional(),
  idempotencyKey: z.string().min(1).max(256).optional(),
  completionMode: CompletionMode.default('pending'),
})

const JobInput = SessionInput.extend({ jobId: z.string().min(1) })

export const backgroundJobChannels = {
  /** Starts a program in the session's folder, once the same rules and questions have allowed it that hold for the agent. */
  'backgroundJob:start': channel(
    { permission: LOCAL, remote: ofSession('write') },
    BackgroundJobStartInput,
  ).answers<BackgroundJobSummary>(),
  /** Newest first. */
  'backgroundJob:list': channel({ permission: LOCAL, remote: ofSession('read') }, SessionInput).answers<
    BackgroundJobSummary[]
  >(),
  /** Answers when nothing of the job runs any more. */
  'backgroundJob:cancel': channel(
    { permission: LOCAL, remote: ofSession('stop') },
    JobInput,
  ).answers<BackgroundJobSummary>(),
  /** A negative offset counts from the end. */
  'backgroundJob:readLog': channel(
    { permission: LOCAL, remote: ofSession('read') },
    JobInput.extend({ offset: z.number().int().optional(), limit: z.number().int().min(1).optional() }),
  ).answers<BackgroundJobLog>(),
} satisfies ChannelArea<'backgroundJob'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof backgroundJobChannels> {}
  interface SessionEventPayloads {
    /** A job has begun, changed or ended. */
    'background-job-updated': BackgroundJobSummary & { metadata?: Record<string, unknown> }
    /** Something has ended, or come from elsewhere, that the conversation tells of in a line. */
    log: { source: 'background-job' | 'memory' | 'plan' | 'side-question' | 'workflow' } & SessionNotice
  }
  interface Settings extends SettingValues<typeof completionMode> {}
}

/** What came of something that has outlived its turn. */
export interface SessionNotice {
  eventId: string
  at: number
  /** What the agent reads of it, for jobs in JSON. */
  message: string
}
