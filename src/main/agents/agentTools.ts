/*
 * Builds the tools with which a model starts agents and later lists, reads, awaits or stops them.
 * A start goes to SubAgents, while the controls look tasks up in AgentTasks under the caller's
 * root session, so that an id from another chat is refused. They keep no state of their own and
 * read a task afresh after a wait or a stop. Once a model has read an ended task in full or
 * stopped one, the task is marked as heard.
 */
import { createSpawnAgentTool, SpawnInput } from '@loomdesk/engine-core/agents'
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { type AgentTool, type AgentToolContext, createTool, findRootSession } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { type AgentTask, isLive, toShortSummary, toTaskSummary } from './agentTask.ts'
import type { AgentTasks } from './agentTasks.ts'
import type { SubAgents } from './subAgents.ts'

/**
 * The messages in the schema of wait_agent spell this number out, so both must change together.
 */
const LONGEST_WAIT_MS = 120_000
/**
 * Limits the ended agents alone; those at work are listed however many they are.
 */
const LISTED_AGENTS = 20

/**
 * Trimming comes before the length check, so an id of blanks is refused as empty.
 */
const TaskInput = z.object({ taskId: z.string().trim().min(1) })

interface Needs extends Pick<ServiceBase, 'now'> {
  subAgents: SubAgents
  tasks: AgentTasks
  /** Restores the texts that the list of tasks has shortened. */
  readWhole(task: AgentTask): Promise<AgentTask>
  /** The agent has read how a task has ended, and need not be told. */
  markHeard(task: AgentTask): void
}

/** The tools with which an agent hands parts of its work to others, and looks after them. */
export function createAgentTools(needs: Needs): SessionToolFamily[] {
  const spawnAgent = createSpawnAgentTool(
    SpawnInput,
    ({ model, provider, effort, systemPrompt, ...order }, context) => {
      // A list of one entry: a plain spawn has no second model to fall back on, unlike a profile
      // that names several.
      const models = [{ modelId: model, providerId: provider, reasoningEffort: effort }]
      return needs.subAgents.run({ ...order, models, config: systemPrompt ? { systemPrompt } : {} }, context)
    },
  )
  return [
    {
      identity: 'agents',
      category: 'collaboration',
      permissions: ['agents.spawn'],
      isAlwaysLoaded: true,
      tools: [spawnAgent],
    },
    // An agent hears by itself how those end that it has started.
    { identity: 'agent_controls', category: 'collaboration', tools: createAgentControls(needs) },
  ]
}

function createAgentControls({ subAgents, tasks, readWhole, markHeard, now }: Needs): AgentTool[] {
  /** A person may have stopped it, or another agent may have started it: each sees those of the whole chat. */
  const requireTask = (context: AgentToolContext, taskId: string) =>
    tasks.require(findRootSession(context.sessionId), taskId)
  const report = (task: AgentTask) => {
    // A live task stays unmarked, so that its end can still be told later.
    if (!isLive(task)) markHeard(task)
    return toTaskSummary(task, now())
  }
  return [
    createLookingTool({
      name: 'list_agents',
      description: 'List the agents of this conversation: those at work, and those that have ended last.',
      inputSchema: z.object({}),
      run(_, context) {
        // The list is sorted by start, so the reversal puts the ended tasks that started latest
        // first, and these survive the cut. With 3 at work and 25 ended, 23 are listed, total is
        // 28 and omitted is 5.
        const all = tasks.list(findRootSession(context.sessionId))
        const ended = all
          .filter((task) => !isLive(task))
          .toReversed()
          .slice(0, LISTED_AGENTS)
        const listed = [...all.filter(isLive), ...ended]
        const note =
          'Requests are shortened and results omitted; use agent_output with a taskId to read one in full. Older finished agents are not listed.'
        return {
          agents: listed.map((task) => ({ ...toShortSummary(task, now()), resultText: undefined })),
          total: all.length,
          omitted: all.length - listed.length,
          ...(all.length > 0 && { note }),
        }
      },
    }),
    createLookingTool({
      name: 'agent_output',
      description: 'Read what an agent was asked, and its whole answer.',
      inputSchema: TaskInput,
      run: async ({ taskId }, context) => report(await readWhole(requireTask(context, taskId))),
    }),
    createLookingTool({
      name: 'wait_agent',
      description: 'Wait until a background agent has ended, for two minutes at most. Then call again, or go on.',
      inputSchema: TaskInput.extend({
        timeoutMs: z
          .number()
          .int('timeoutMs must be an integer between 1 and 120000')
          .min(1, 'timeoutMs must be an integer between 1 and 120000')
          .max(LONGEST_WAIT_MS, 'timeoutMs must be an integer between 1 and 120000')
          .default(30_000),
      }),
      // The first lookup refuses an unknown id before anything waits. The second is needed because
      // AgentTasks replaces the object at each change, and the first one would still show the
      // state before the wait.
      async run({ taskId, timeoutMs }, context) {
        requireTask(context, taskId)
        await subAgents.whileWaiting(context, () => subAgents.wait(taskId, timeoutMs, context.signal))
        const task = await readWhole(requireTask(context, taskId))
        // Exactly one of the two flags is true, and completed means no more than that the task is
        // no longer live.
        return { ...report(task), completed: !isLive(task), timedOut: isLive(task) }
      },
    }),
    createTool({
      name: 'stop_agent',
      description: 'Stop an agent with all that it has started.',
      inputSchema: TaskInput,
      declaration: { owner: 'application', effects: [], asks: 'itself' },
      maxRetries: 0,
      async execute({ taskId }, context) {
        await subAgents.stop(requireTask(context, taskId))
        markHeard(requireTask(context, taskId))
        return { taskId, stopped: true }
      },
    }),
  ]
}

interface LookingTool<Input extends z.ZodType> {
  name: string
  description: string
  inputSchema: Input
  run(input: z.output<Input>, context: AgentToolContext): unknown
}

/**
 * The tool may run for 150,000 ms, 30,000 more than the longest wait, so that wait_agent can still
 * answer with timedOut instead of being cut off.
 */
function createLookingTool<Input extends z.ZodType>({ run, ...tool }: LookingTool<Input>): AgentTool {
  return createTool({
    ...tool,
    declaration: { owner: 'application', effects: ['read'], targets: () => [], parallel: true, waitsForWork: true },
    timeoutMs: LONGEST_WAIT_MS + 30_000,
    maxRetries: 0,
    execute: run,
  })
}
