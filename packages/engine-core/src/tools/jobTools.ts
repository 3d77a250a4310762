/*
 * Defines the tools with which an agent starts commands that outlive its turn and then follows,
 * awaits, reads or cancels them by job id. The work itself lies with executors from outside; here
 * their inputs are given schemas, and the tools their limits and declarations. The start tool
 * declares the command lines that a job amounts to, including the `ssh` line of a remote one, so
 * that they can be judged beforehand. The follow-up tools share one builder, which tells
 * cancelling apart from the actions that merely read.
 */
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFolderTarget } from '../access/index.ts'
import { formatRunCommandQuery } from '../shell/index.ts'
import type { DeclareTool } from './toolConfiguration.ts'

/**
 * Serves as both the maximum and the default of a wait. The wait tool itself gets 30 seconds more,
 * 330,000 ms in all, so that a wait of full length can still answer before the tool's own limit
 * strikes.
 */
const LONGEST_WAIT_MS = 5 * 60_000

/**
 * Strict, so an unknown field is an error and not silently dropped. The name is trimmed before its
 * length is checked: `"  build "` becomes `"build"`, and a name of blanks fails. Which fields a
 * `kind` needs is described to the model but not enforced here; `ssh` without `host` passes the
 * schema.
 */
export const BackgroundJobInput = z.strictObject({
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
  completionMode: z
    .enum(['notify', 'pending', 'auto'])
    .default('pending')
    .describe(
      'When the job ends: "auto" gives you a turn with the result, "pending" tells you with the next message, "notify" tells the user only.',
    ),
})

/**
 * Shares its name with the schema, which TypeScript allows for a type and a value. It is the
 * parsed form, so `kind` and `completionMode` are present even where the model left them out.
 */
export type BackgroundJobInput = z.output<typeof BackgroundJobInput>

const JobInput = z.strictObject({ jobId: z.string().min(1) })

const JobWait = JobInput.extend({
  timeoutMs: z.number().int().positive().max(LONGEST_WAIT_MS).default(LONGEST_WAIT_MS),
})

/**
 * `offset` has no lower bound because a negative one counts from the end of the log; `limit` must
 * be at least 1.
 */
const JobLogRange = JobInput.extend({
  offset: z.number().int().optional(),
  limit: z.number().int().positive().optional(),
})

type JobExecutor<Input> = (input: Input, context: AgentToolContext) => unknown

/** What does the work behind the tools of jobs. */
export interface BackgroundJobExecutors {
  backgroundJob: JobExecutor<BackgroundJobInput>
  backgroundJobStatus: JobExecutor<z.output<typeof JobInput>>
  backgroundJobCancel: JobExecutor<z.output<typeof JobInput>>
  backgroundJobWait: JobExecutor<z.output<typeof JobWait>>
  backgroundJobReadLog: JobExecutor<z.output<typeof JobLogRange>>
}

/** Lets an agent start commands that take longer than its turn. */
export function createBackgroundJobTool(execute: BackgroundJobExecutors['backgroundJob'], cwd: string): AgentTool {
  // The ten seconds apply to the tool call, while the job's own limit is `timeoutMs` in the input.
  // Retries are off because a repeated start could launch the command twice when no
  // `idempotencyKey` is given.
  return createTool({
    name: 'background_job',
    description:
      'Start a durable structured background process. Use this for long-running builds, watchers, tests, or servers; it survives the current model turn and can be inspected later. Its output goes to a log. It lasts as long as the command does, so do not put "&" behind it.',
    inputSchema: BackgroundJobInput,
    declaration: declareBackgroundJob(cwd),
    timeoutMs: 10_000,
    maxRetries: 0,
    execute,
  })
}

/** Lets an agent look after the jobs that it has started. */
export function createBackgroundActionTools({
  backgroundJobStatus,
  backgroundJobCancel,
  backgroundJobWait,
  backgroundJobReadLog,
}: Partial<BackgroundJobExecutors>): (AgentTool | undefined)[] {
  // An executor that is not supplied leaves `undefined` in its place, so the list keeps its order
  // and the caller has to drop the gaps.
  return [
    backgroundJobStatus &&
      createBackgroundActionTool({
        name: 'get_background_job_status',
        description: 'Tell how a background job stands, with the end of its output once it has ended.',
        inputSchema: JobInput,
        execute: backgroundJobStatus,
      }),
    backgroundJobCancel &&
      createBackgroundActionTool({
        name: 'cancel_background_job',
        description: 'End a background job with all that it has started.',
        inputSchema: JobInput,
        execute: backgroundJobCancel,
      }),
    backgroundJobWait &&
      createBackgroundActionTool({
        name: 'wait_background_job',
        description:
          'Wait until a background job has ended, for at most five minutes. It may then still run: call again, or go on with other work.',
        inputSchema: JobWait,
        timeoutMs: LONGEST_WAIT_MS + 30_000,
        execute: backgroundJobWait,
      }),
    backgroundJobReadLog &&
      createBackgroundActionTool({
        name: 'read_background_job_log',
        description:
          'Read the output of a background job, running or ended. Go on at the `nextOffset` of the answer; a negative offset counts from the end. Of a very long output only the newest part is kept.',
        inputSchema: JobLogRange,
        execute: backgroundJobReadLog,
      }),
  ]
}

/** For the approvals, which judge the command as it would run. */
export const declareBackgroundJob: DeclareTool = (cwd) => ({
  owner: 'application',
  effects: ['run'],
  targets: () => findFolderTarget(cwd),
  commands(input) {
    // Parses the input itself, since it may arrive raw: nulls are removed and defaults filled in,
    // so a missing `kind` counts as `local`. Input that does not fit the schema yields an empty
    // list instead of an exception.
    const { data } = BackgroundJobInput.safeParse(withoutNulls(input))
    if (!data) return []
    const { command, args, kind, host = '', logPath = '', exitCodePath = '' } = data
    const own = command === undefined ? [] : [{ command: formatJobCommand(data), ...(args && { args }) }]
    if (kind === 'local') return own
    // What may run here may not for that reason run elsewhere, and what is forbidden is so everywhere.
    const words =
      kind === 'ssh' ? [host, formatJobCommand(data)] : [host, 'tail', logPath, exitCodePath].filter(Boolean)
    // A remote job yields two entries: the `ssh` line and the command by itself, so a rule about
    // either can apply. For `ssh-watch` with host `box`, log `/l` and exit file `/e`, the words
    // are `box tail /l /e`; a path that is missing is filtered out, and without a command this
    // entry stands alone.
    return [{ command: formatRunCommandQuery({ command: 'ssh', args: words }) }, ...own]
  },
})

/**
 * `declareAction` can be called here, above its definition, because function declarations are
 * hoisted. As an arrow function in a `const` it would throw on load.
 */
export const jobReadingDeclaration = declareAction('read')
export const jobEndingDeclaration = declareAction('write')

/**
 * The default name covers a watched job, which may come without a command. An empty `args` list
 * still counts as given, so the command is then formatted as a program and not as a shell line.
 */
export function formatJobCommand({ command = 'watch_remote_job', args }: BackgroundJobInput): string {
  return formatRunCommandQuery(args ? { command, args } : command)
}

/**
 * The type parameter ties the executor to its schema: `execute` must accept exactly what parsing
 * `inputSchema` puts out, defaults included.
 */
interface BackgroundAction<Input extends z.ZodType> {
  name: string
  description: string
  inputSchema: Input
  timeoutMs?: number
  execute: JobExecutor<z.output<Input>>
}

function createBackgroundActionTool<Input extends z.ZodType>(tool: BackgroundAction<Input>): AgentTool {
  // The choice hangs on the literal name, so renaming the cancel tool without changing this line
  // would declare it as a mere reader. Another action that changes a job would need its own case
  // here.
  const declaration = tool.name === 'cancel_background_job' ? jobEndingDeclaration : jobReadingDeclaration
  return createTool({ ...tool, declaration, maxRetries: 0 })
}

function declareAction(effect: 'read' | 'write'): ToolDeclaration {
  return {
    owner: 'application',
    effects: [effect],
    // These actions name a job by its id and no file, so there is no path to declare.
    targets: () => [],
    parallel: effect === 'read',
    waitsForWork: effect === 'read',
  }
}
