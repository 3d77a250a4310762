/*
 * Gives agents the tools to create, list, inspect, pause, resume, delete and run automations. Each
 * works through the scheduler control, and those that change something pass on the calling session
 * and its abort signal for the approval. Creating takes an extra step first: a model turns the
 * time in words into a schedule, which is then sent to the control with the tasks and the project.
 * Most answers are cut down to a short entry.
 */
import { getLocalTimezone } from '@loomdesk/engine-core/automations'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import {
  type AgentToolContext,
  createTool,
  findRootSession,
  type ToolDeclaration,
  WORKFLOW_STEP_KINDS,
} from '@loomdesk/engine-shared'
import type { Automation } from '@loomdesk/ipc/areas/scheduler'
import { z } from 'zod'
import { describeProjectAutomation } from '../../shared/projectAutomation.ts'
import type { SessionManager } from '../sessions/index.ts'
import { type AskModel, describeSchedule } from './describeSchedule.ts'
import type { SchedulerControl } from './schedulerControl.ts'

interface Needs {
  /**
   * Where every tool ends up; nothing here writes automations by itself.
   */
  control: SchedulerControl
  sessions: { store: Pick<SessionManager['store'], 'requireRecord'> }
  /** Has a model answer at a session's cost. */
  askFor(sessionId: string, signal: AbortSignal | undefined): AskModel
  getLocale(): 'en' | 'es'
  now(): number
}

type Caller = Pick<AgentToolContext, 'sessionId' | 'signal'>

/**
 * Trims before it measures, so a text of blanks alone is refused.
 */
const text = z.string().trim().min(1)

/**
 * The descriptions are read by the model that calls the tool, so changing their words changes what
 * it sends. A task without `maxIterations` gets 20.
 */
const WholeAutomation = z.object({
  name: text.max(100),
  description: text.describe('What it is for, in the words of the user.'),
  scheduleText: text.describe(
    'When it runs, in words, as the user said it: "weekdays at 8:15, until the end of the year".',
  ),
  timezone: text.optional().describe('An IANA name. Without it, that of this computer.'),
  tasks: z
    .array(
      z.object({
        kind: z.enum(WORKFLOW_STEP_KINDS),
        objective: text
          .max(4_000)
          .describe('All that its agent has to know: it has not read this conversation, and can ask nobody.'),
        maxIterations: z.int().min(1).max(100).default(20).describe('How many steps its agent may take.'),
      }),
    )
    .min(1)
    .describe('What is done each time, one after the other.'),
  tools: z
    .array(text)
    .min(1)
    .describe(
      'All that the tasks need, and no more: read_files, search_codebase, fetch_web_content, editor, run_commands. Nobody is asked while it works.',
    ),
})

const ScheduleInput = z.object({ scheduleId: text })

/**
 * Reading changes nothing, so these tools may run in parallel and wait for no person.
 */
const reading: ToolDeclaration = { owner: 'application', effects: ['read'], targets: () => [], parallel: true }
/** The person is asked about each change, in every mode, with all that it comes to. */
const changing: ToolDeclaration = {
  owner: 'application',
  effects: ['run'],
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
}

/** The tools with which an agent makes and manages automations as people do. */
export function createSchedulerTools(needs: Needs): SessionToolFamily {
  const { control } = needs
  /** The agent means the automation as it is now. */
  const toChange = (scheduleId: string, caller: Caller) => ({
    scheduleId,
    expectedRevision: control.require(scheduleId).revision,
    ...toApproval(caller),
  })
  // Shared by the tools that need only an id. None is retried, because a second try could repeat a
  // change or ask the person again.
  const change = (
    name: string,
    description: string,
    execute: (scheduleId: string, caller: Caller) => Promise<object | undefined>,
  ) =>
    createTool({
      name,
      description,
      inputSchema: ScheduleInput,
      declaration: changing,
      maxRetries: 0,
      execute: ({ scheduleId }, caller) => execute(scheduleId, caller),
    })

  return {
    identity: 'scheduler_tools',
    category: 'automation',
    tools: [
      createTool({
        name: 'scheduler_create',
        description:
          'Make an automation: an agent that does the same work by itself at set times, such as every weekday at nine. The user sees when it runs and what it may do, and confirms it. Ask before what you would have to guess.',
        inputSchema: WholeAutomation,
        declaration: changing,
        maxRetries: 0,
        // The created automation is shortened like an entry of the list, so the agent sees the
        // same fields in both.
        execute: async (input, caller) => toEntry(await createWholeAutomation(needs, input, caller)),
      }),
      createTool({
        name: 'scheduler_list',
        description: "List the user's automations with their next run and how the last one ended.",
        inputSchema: z.object({ enabled: z.boolean().optional(), limit: z.int().min(1).max(200).default(50) }),
        declaration: reading,
        // The schema has already set a missing limit to 50 and refused anything outside 1 to 200.
        execute: async (input) => control.list(input).map(toEntry),
      }),
      createTool({
        name: 'scheduler_inspect',
        description: 'Read all that is known of an automation.',
        inputSchema: ScheduleInput,
        declaration: reading,
        // Answers the whole automation, with the policy, owner and description that `toEntry`
        // leaves out.
        execute: async ({ scheduleId }) => control.require(scheduleId),
      }),
      change('scheduler_pause', 'Pause an automation until it is resumed.', async (scheduleId, caller) =>
        toEntry(await control.pause(toChange(scheduleId, caller))),
      ),
      change('scheduler_resume', 'Let a paused automation run again.', async (scheduleId, caller) =>
        toEntry(await control.resume(toChange(scheduleId, caller))),
      ),
      change('scheduler_delete', 'Delete an automation with its tasks.', async (scheduleId, caller) => {
        // The revision is read just before the request, so it stands for the automation at the
        // time of this call. Afterwards there is nothing left to present, hence the hand-made
        // answer.
        await control.delete(toChange(scheduleId, caller))
        return { scheduleId, deleted: true }
      }),
      change('scheduler_run', 'Run an automation now, besides its times. Does not wait for it.', (scheduleId, caller) =>
        control.run({ scheduleId, ...toApproval(caller) }),
      ),
    ],
  }
}

/** Has a model say what the time in words means, and then the person what they think of it all. */
async function createWholeAutomation(
  { control, sessions, askFor, getLocale, now }: Needs,
  { scheduleText, tasks, timezone = getLocalTimezone(), ...input }: z.output<typeof WholeAutomation>,
  caller: Caller,
): Promise<Automation> {
  const { sessionId, signal } = caller
  const question = { description: scheduleText, timezone, locale: getLocale() }
  // Comes before anything is created, so if the words can't be turned into a schedule, the call
  // fails and leaves nothing behind.
  const described = await describeSchedule(question, { ask: askFor(sessionId, signal), now })
  // A copy of the project goes with its session, and the work of the runs would go with it.
  const { projectPath } = sessions.store.requireRecord(findRootSession(sessionId))
  // Later spreads win over earlier ones. `scheduleText` follows the model's result so that the
  // user's own words are kept, and the project's fields follow both. The timezone was taken out of
  // `input` and enters through the question and the project description. Tasks are numbered from 1
  // in the order given: two tasks become `paso-1` and `paso-2`.
  return control.create({
    ...input,
    ...described,
    ...toApproval(caller),
    scheduleText,
    ...describeProjectAutomation(projectPath, timezone),
    tasks: tasks.map((task, index) => ({ ...task, id: `paso-${index + 1}` })),
  })
}

function toApproval({ sessionId, signal }: Caller) {
  // Renames the session to what the control expects. The signal goes along so that cancelling the
  // agent's call can reach the pending request.
  return { approvalSessionId: sessionId, signal }
}

/** What an agent tells people of an automation. */
function toEntry({ scheduleId, name, scheduleLabel, eventType, enabled, ...rest }: Automation) {
  const { nextExecution, lastResult, problem, tools, workspaceRoot } = rest
  // An automation that used to run by the clock still has that label.
  const when = eventType ?? scheduleLabel
  // `next` is the worded moment, not a timestamp, and is undefined for a paused automation, which
  // is presented without a next run.
  return { scheduleId, name, when, enabled, next: nextExecution?.label, lastResult, problem, tools, workspaceRoot }
}
