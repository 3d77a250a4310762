/*
 * Gives an agent the tools to start, inspect, await and cancel background processes, and tells the
 * approvals which commands a start would run. Jobs are started and looked up under the id of the
 * root session, so a chat and its sub-agents share them. Status, cancel and wait answer through
 * one helper, which also reports when the agent has seen a job's end. The tools other than the
 * start come from a common factory that derives their scheduling from whether they read or write.
 */
import { findFolderTarget, formatRunCommandQuery, type SessionToolFamily } from '@loomdesk/engine-core'
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  findRootSession,
  type ToolDeclaration,
  withoutNulls,
} from '@loomdesk/engine-shared'
import { BackgroundJobProcess, type CompletionMode } from '@loomdesk/ipc/areas/backgroundJob'
import { z } from 'zod'
import { type BackgroundJobRecord, backgroundJobSummary, isActive } from './backgroundJob.ts'
import type { BackgroundJobService } from './backgroundJobService.ts'

/**
 * Both the default and the upper limit of a wait. The tool itself gets 30 seconds more, 330 000 ms
 * in all, so that a full wait can still answer before the call times out.
 */
const LONGEST_WAIT_MS = 5 * 60_000

const JobInput = z.strictObject({ jobId: z.string().min(1) })

interface Needs {
  jobs: BackgroundJobService
  startJob(sessionId: string, job: z.output<typeof BackgroundJobProcess>): BackgroundJobRecord
  getFolder(sessionId: string): string
  /** The agent learns of the job's end from a tool, and need not be told again. */
  onEndRead(job: BackgroundJobRecord): void
}

/** With these, an agent starts what takes longer than its turn, and looks after it. */
export function createJobTools({ jobs, startJob, onEndRead, ...needs }: Needs, sessionId: string): SessionToolFamily {
  // Only an ended job is marked as read. After a wait that ran out, the job is still active, so
  // the news of its end stays due.
  const report = (job: BackgroundJobRecord) => {
    if (!isActive(job)) onEndRead(job)
    // Success refers to the call. How the job itself fared stands in the summary, even when it has
    // failed.
    return { query: job.jobId, result: backgroundJobSummary(job), success: true }
  }
  return {
    identity: 'background_jobs',
    category: 'workspace',
    isAlwaysLoaded: true,
    tools: [
      createTool({
        name: 'background_job',
        description:
          'Start a durable structured background process. Use this for long-running builds, watchers, tests, or servers; it survives the current model turn and can be inspected later. Its output goes to a log. It lasts as long as the command does, so do not put "&" behind it.',
        inputSchema: BackgroundJobProcess,
        declaration: declareJobStart(() => needs.getFolder(sessionId)),
        timeoutMs: 10_000,
        maxRetries: 0,
        execute(job, context) {
          // The agent gets only what it needs to find the job again, without waiting for its end.
          const { jobId, status, name } = startJob(ownerOf(context), job)
          return { query: formatJobCommand(job), result: { jobId, status, name }, success: true }
        },
      }),
      createBackgroundActionTool({
        name: 'get_background_job_status',
        description: 'Tell how a background job stands, with the end of its output once it has ended.',
        inputSchema: JobInput,
        run: ({ jobId }, context) => report(jobs.getForSession(jobId, ownerOf(context))),
      }),
      createBackgroundActionTool({
        name: 'cancel_background_job',
        description: 'End a background job with all that it has started.',
        inputSchema: JobInput,
        effect: 'write',
        run: async ({ jobId }, context) => report(await jobs.cancelForSession(jobId, ownerOf(context))),
      }),
      createBackgroundActionTool({
        name: 'wait_background_job',
        description:
          'Wait until a background job has ended, for at most five minutes. It may then still run: call again, or go on with other work.',
        inputSchema: JobInput.extend({
          timeoutMs: z.number().int().positive().max(LONGEST_WAIT_MS).default(LONGEST_WAIT_MS),
        }),
        timeoutMs: LONGEST_WAIT_MS + 30_000,
        run: async ({ jobId, timeoutMs }, context) =>
          report(await jobs.waitForSession(jobId, ownerOf(context), timeoutMs, context.signal)),
      }),
      createBackgroundActionTool({
        name: 'read_background_job_log',
        description:
          'Read the output of a background job, running or ended. Go on at the `nextOffset` of the answer; a negative offset counts from the end. Of a very long output only the newest part is kept.',
        inputSchema: JobInput.extend({
          offset: z.number().int().optional(),
          limit: z.number().int().positive().optional(),
        }),
        // This does not go through report: reading the log of an ended job does not count as
        // having heard of its end.
        run: ({ jobId, offset, limit }, context) => ({
          query: jobId,
          result: jobs.readLogForSession(jobId, ownerOf(context), offset, limit),
          success: true,
        }),
      }),
    ],
  }
}

/** For the approvals, which judge the command as it would run. */
export function declareJobStart(getFolder: () => string): ToolDeclaration {
  return {
    owner: 'application',
    effects: ['run'],
    // The folder is asked for at each call and not when the tool is made, so a session that has
    // moved is judged by its present folder.
    targets: () => findFolderTarget(getFolder()),
    commands(input) {
      // The input is parsed here without throwing. What does not fit the schema names no command.
      const { data } = BackgroundJobProcess.safeParse(withoutNulls(input))
      if (!data) return []
      const { command, args, kind, host = '', logPath = '', exitCodePath = '' } = data
      // Checked before formatting, because formatJobCommand would otherwise put its stand-by name
      // in place of a command that was not given.
      const own = command === undefined ? [] : [{ command: formatJobCommand(data), ...(args && { args }) }]
      if (kind === 'local') return own
      // What may run here may not for that reason run elsewhere, and what is forbidden is so everywhere.
      const words =
        kind === 'ssh' ? [host, formatJobCommand(data)] : [host, 'tail', logPath, exitCodePath].filter(Boolean)
      // For 'ssh' with a host and the command "make test", the approvals see two entries: an ssh
      // command with the host and "make test" as its arguments, then "make test" alone. The other
      // remote kinds show a tail of the log and exit code paths, with empty ones left out.
      return [{ command: formatRunCommandQuery({ command: 'ssh', args: words }) }, ...own]
    },
  }
}

/** What the person has chosen counts for the jobs whose end would wait for their next message. */
export function chooseCompletionMode(asked: CompletionMode, chosen: CompletionMode | undefined): CompletionMode {
  // Only 'pending' gives way to the choice. Any other mode that was asked for stands, and without
  // a choice 'pending' stays.
  return asked === 'pending' && chosen ? chosen : asked
}

/**
 * Shared by the approvals and the answer of the start tool, so both show a command in the same
 * form. The fallback name serves jobs that only watch and have no command.
 */
function formatJobCommand({ command = 'watch_remote_job', args }: z.output<typeof BackgroundJobProcess>): string {
  return formatRunCommandQuery(args ? { command, args } : command)
}

/** A sub-agent's job belongs to its chat, where the person sees it. */
function ownerOf({ sessionId }: AgentToolContext): string {
  return findRootSession(sessionId)
}

interface BackgroundAction<Input extends z.ZodType> {
  name: string
  description: string
  inputSchema: Input
  effect?: 'read' | 'write'
  timeoutMs?: number
  /**
   * The input arrives as parsed, with defaults filled in, which is why the wait can rely on
   * timeoutMs being a number.
   */
  run(input: z.output<Input>, context: AgentToolContext): unknown
}

/**
 * An action counts as reading unless it says otherwise. Reading allows parallel calls and sets
 * waitsForWork; cancelling is a write and gets neither. A new action that changes a job must
 * therefore name its effect.
 */
function createBackgroundActionTool<Input extends z.ZodType>({
  effect = 'read',
  run,
  ...tool
}: BackgroundAction<Input>): AgentTool {
  return createTool({
    ...tool,
    declaration: {
      owner: 'application',
      effects: [effect],
      targets: () => [],
      parallel: effect === 'read',
      waitsForWork: effect === 'read',
    },
    maxRetries: 0,
    execute: run,
  })
}
