import { z } from 'zod'
import { channel, LOCAL, ofSession, SessionInput, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** "unknown" is a job whose end nobody has seen. */
export type BackgroundJobStatus = 'queued' | 'running' | 'passed' | 'failed' | 'cancelled' | 'timeout' | 'unknown'

/**
 * How the end of a job reaches its session: only the person sees it, the agent hears of it with the next message, or the
 * agent goes on by itself.
 */
const CompletionMode = z.enum(['notify', 'pending', 'auto'])
export type CompletionMode = z.infer<typeof CompletionMode>

/** What the person has chosen for the jobs that would wait for the next message. */
export const completionMode = setting('backgroundJobs.completionMode', { schema: CompletionMode, travels: 'value' })

/** A job as interfaces and agents see it. All times are milliseconds since the epoch. */
export interface BackgroundJobSummary {
  jobId: string
  /** The chat that it belongs to. */
  sessionId: string
  name: string
  /** "local" for this machine, "ssh" for another one, "ssh-watch" for a program there that runs already. */
  kind: string
  status: BackgroundJobStatus
  createdAt: number
  startedAt?: number
  endedAt?: number
  exitCode?: number
  durationMs?: number
  /** The end of its output. */
  stdoutTail?: string
  stderrTail?: string
  logPath?: string
  summary?: string
  error?: string
  remoteHost?: string
  tmuxSession?: string
  lastVerifiedAt?: number
  remoteDiagnostic?: string
}

export interface BackgroundJobLog {
  /** Whole lines, where there are any. */
  text: string
  /** Where in all of the output the text begins. Only the newest part of a long output is kept. */
  offset: number
  /** Where to read on. The same as `offset` when there is no more yet. */
  nextOffset: number
}

/** What a job runs, and how. Agents have the same choices. */
export const BackgroundJobProcess = z.strictObject({
  name: z.string().trim().min(1).max(200).describe('A short name by which the user knows the job.'),
  command: z
    .string()
    .refine((text) => text.trim() !== '', 'The command is empty.')
    .optional()
    .describe('A command line for the platform\'s shell, or with `args` a program. Only "ssh-watch" goes without.'),
  args: z.array(z.string()).optional().describe('The arguments of a program that runs without a shell.'),
  kind: z
    .enum(['local', 'ssh', 'ssh-watch'])
    .default('local')
    .describe(
      'Where it runs: on this machine, on `host` in tmux, or there already, so that it is only watched until `exitCodePath` exists.',
    ),
  host: z.string().min(1).optional().describe('For ssh: an address, or the name of a machine that the user has saved.'),
  remoteCwd: z.string().min(1).optional().describe('The folder on that machine. "~" stands for the home there.'),
  tmuxSession: z
    .string()
    .regex(/^[\w-]{1,64}$/)
    .optional()
    .describe('The tmux session on that machine.'),
  exitCodePath: z.string().min(1).optional().describe('For "ssh-watch": the file there that gets the exit code.'),
  logPath: z.string().min(1).optional().describe('For "ssh-watch": the log there.'),
  timeoutMs: z
    .number()
    .int()
    .positive()
    .optional()
    .describe('Ends the job after this time. Without it, it may run for days.'),
  sandboxMode: z.enum(['off', 'required']).optional().describe('With "required" it runs in the sandbox or not at all.'),
  idempotencyKey: z
    .string()
    .min(1)
    .max(256)
    .optional()
    .describe('A second start with the same key answers the first job.'),
  completionMode: CompletionMode.default('pending').describe(
    'When the job ends: "auto" gives you a turn with the result, "pending" tells you with the next message, "notify" tells the user only.',
  ),
})

export const BackgroundJobStartInput = BackgroundJobProcess.extend({ sessionId: z.string().min(1) })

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
    log: { source: 'background-job' | 'plan' | 'side-question' } & SessionNotice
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
