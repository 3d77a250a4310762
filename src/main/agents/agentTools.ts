import type { SessionToolFamily } from '@loomdesk/engine-core'
import { createTool } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { SubAgents } from './subAgents.ts'

const SpawnInput = z.object({
  task: z
    .string()
    .trim()
    .min(1)
    .describe('All that the agent has to know: it does not see this conversation. Say what its answer is to hold.'),
  description: z.string().optional().describe('Three to six words by which the user knows the agent.'),
  systemPrompt: z.string().optional().describe('Takes the place of your own system prompt.'),
})

interface Needs {
  subAgents: SubAgents
}

/** With these, an agent hands parts of its work to others. */
export function createAgentTools({ subAgents }: Needs): SessionToolFamily {
  return {
    identity: 'agents',
    category: 'collaboration',
    isAlwaysLoaded: true,
    tools: [
      createTool({
        name: 'spawn_agent',
        description:
          'Let another agent do a part of the work, with the same tools and in the same folder, and read its answer. Several calls in one response run side by side. Worth it for parts that do not need each other, and for long searches of which only the result matters.',
        inputSchema: SpawnInput,
        declaration: {
          owner: 'application',
          // Whatever the agent does is asked about by itself.
          effects: [],
          asks: 'itself',
          waitsForPerson: true,
          parallel: true,
        },
        maxRetries: 0,
        execute: (input, context) => subAgents.run(SpawnInput.parse(input), context),
      }),
    ],
  }
}
