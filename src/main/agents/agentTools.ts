import type { SessionToolFamily } from '@loomdesk/engine-core'
import {
  type AgentTool,
  type AgentToolContext,
  createTool,
  findRootSession,
  type ToolDeclaration,
} from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ServiceBase } from '../service/index.ts'
import { type AgentTask, isLive, toShortSummary, toTaskSummary } from './agentTask.ts'
import type { AgentTasks } from './agentTasks.ts'
import type { SubAgents } from './subAgents.ts'

const LONGEST_WAIT_MS = 120_000
const LISTED_AGENTS = 20

const text = z.string().trim().min(1)

export const SpawnInput = z.object({
  task: text.describe(
    'All that the agent has to know: it does not see this conversation. Say what its answer is to hold.',
  ),
  description: z.string().optional().describe('Three to six words by which the user knows the agent.'),
  systemPrompt: text.optional().describe('Takes the place of your own system prompt.'),
  model: text.optional().describe('The exact id of another model. Leave it out unless the user wants one.'),
  provider: text.optional().describe('The account that serves the model, where several do.'),
  effort: text.optional().describe('How much the model is to think, such as "low" or "high".'),
  background: z
    .boolean()
    .optional()
    .describe('True lets you go on meanwhile. You hear how the agent ends, so do not wait for it.'),
  readOnly: z.boolean().optional().describe('True lets the agent look at things only.'),
  ownedPaths: z
    .array(z.string())
    .optional()
    .describe('The only files and folders that the agent may edit, relative to the working directory.'),
  isolatedWorktree: z
    .boolean()
    .optional()
    .describe(
      'True gives the agent a copy of the working directory, for work that would get in the way of others. You take its changes over yourself.',
    ),
})

const TaskInput = z.object({ taskId: text })

/** An agent costs money and may change files, so plan mode allows none. Elsewhere each of its steps is asked about by itself. */
export const delegationDeclaration: ToolDeclaration = {
  owner: 'application',
  effects: ['write'],
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
  parallel: true,
}

interface Needs extends Pick<ServiceBase, 'now'> {
  subAgents: SubAgents
  tasks: AgentTasks
  /** With the whole of what the list of tasks has cut. */
  readWhole(task: AgentTask): Promise<AgentTask>
  /** The agent has read how a task has ended, and need not be told. */
  markHeard(task: AgentTask): void
}

/** With these, an agent hands parts of its work to others, and looks after them. */
export function createAgentTools(needs: Needs): SessionToolFamily[] {
  return [
    {
      identity: 'agents',
      category: 'collaboration',
      permissions: ['agents.spawn'],
      isAlwaysLoaded: true,
      tools: [createSpawnTool(needs)],
    },
    // An agent hears by itself how those end that it has started.
    { identity: 'agent_controls', category: 'collaboration', tools: createAgentControls(needs) },
  ]
}

function createSpawnTool({ subAgents }: Needs): AgentTool {
  return createTool({
    name: 'spawn_agent',
    description:
      'Let another agent do a part of the work, with the same tools and in the same folder, and read its answer. Several calls in one response run side by side. Worth it for parts that do not need each other, and for long searches of which only the result matters.',
    inputSchema: SpawnInput,
    declaration: delegationDeclaration,
    maxRetries: 0,
    execute({ model, provider, effort, systemPrompt, ...order }, context) {
      const models = [{ modelId: model, providerId: provider, reasoningEffort: effort }]
      return subAgents.run({ ...order, models, config: systemPrompt ? { systemPrompt } : {} }, context)
    },
  })
}

function createAgentControls({ subAgents, tasks, readWhole, markHeard, now }: Needs): AgentTool[] {
  /** A person may have stopped it, or another agent may have started it: each sees those of the whole chat. */
  const requireTask = (context: AgentToolContext, taskId: string) =>
    tasks.require(findRootSession(context.sessionId), taskId)
  const report = (task: AgentTask) => {
    if (!isLive(task)) markHeard(task)
    return toTaskSummary(task, now())
  }
  return [
    createLookingTool({
      name: 'list_agents',
      description: 'List the agents of this conversation: those at work, and those that have ended last.',
      inputSchema: z.object({}),
      run(_, context) {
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
      async run({ taskId, timeoutMs }, context) {
        requireTask(context, taskId)
        await subAgents.whileWaiting(context, () => subAgents.wait(taskId, timeoutMs, context.signal))
        const task = requireTask(context, taskId)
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

function createLookingTool<Input extends z.ZodType>({ run, ...tool }: LookingTool<Input>): AgentTool {
  return createTool({
    ...tool,
    declaration: { owner: 'application', effects: ['read'], targets: () => [], parallel: true, waitsForWork: true },
    timeoutMs: LONGEST_WAIT_MS + 30_000,
    maxRetries: 0,
    execute: run,
  })
}
