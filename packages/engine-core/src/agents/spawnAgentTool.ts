/*
 * Holds what tools that hand work to another agent share: the input a model fills in, the
 * declaration by which such a call is judged, and the rule told to the agent that does the work.
 * `createSpawnAgentTool` joins a schema and a `run` function into the tool and does none of the
 * work itself. The declaration also serves the tools of configured agents, so a change to it
 * reaches both.
 */
import { type AgentTool, type AgentToolContext, createTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'

/**
 * Trims before it measures, so a text of blanks alone fails, also in an optional field that is
 * present.
 */
const text = z.string().trim().min(1)

/**
 * Only `task` is required. The descriptions are read by the model that fills in the fields, so
 * their wording steers what it sends.
 */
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

/** An agent costs money and may change files, so plan mode allows none. Elsewhere each of its steps is asked about by itself. */
export const delegationDeclaration: ToolDeclaration = {
  owner: 'application',
  effects: ['write'],
  // An empty list says that the call itself touches no files, which differs from 'unknown'.
  targets: () => [],
  asks: 'itself',
  waitsForPerson: true,
  parallel: true,
}

/** For the agent that does the work. */
export const SUB_AGENT_RULE = `# Your part of the work
Another agent has handed you this task. It reads your last message and nothing else, so put the whole result there.`

/** Lets an agent hand parts of its work to others. `run` answers how one has ended. */
export function createSpawnAgentTool<Input extends z.ZodType>(
  inputSchema: Input,
  run: (order: z.output<Input>, context: AgentToolContext) => Promise<unknown>,
): AgentTool {
  return createTool({
    name: 'spawn_agent',
    description:
      'Let another agent do a part of the work, with the same tools and in the same folder, and read its answer. Several calls in one response run side by side. Worth it for parts that do not need each other, and for long searches of which only the result matters.',
    inputSchema,
    declaration: delegationDeclaration,
    maxRetries: 0,
    execute: run,
  })
}
