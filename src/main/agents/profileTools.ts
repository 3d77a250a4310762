import {
  createConfiguredAgentTool,
  describeConfiguredAgent,
  narrowToProfile,
  SpawnInput,
} from '@loomdesk/engine-core/agents'
import type { LateToolFamily } from '@loomdesk/engine-core/tool-index'
import type { ConfiguredAgent } from '../profiles/index.ts'
import type { AgentOrder, SubAgents } from './subAgents.ts'

const ProfileInput = SpawnInput.pick({ task: true, description: true, background: true, readOnly: true })

interface Needs {
  subAgents: SubAgents
  /** The agent profiles that a session can call, read anew from their files. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
}

/** The agents that people describe in files, each as a tool. Their files change at any time, so each search reads them anew. */
export function createProfileTools({ subAgents, listAgents }: Needs, sessionId: string): LateToolFamily {
  const createProfileTool = (agent: ConfiguredAgent) =>
    createConfiguredAgentTool(agent, ProfileInput, (input, context) =>
      subAgents.run({ ...input, ...describeWork(agent) }, context),
    )
  return {
    identity: 'configured-agents',
    isLoose: true,
    category: 'collaboration',
    permissions: ['agents.spawn'],
    listTools: async () => listAgents(sessionId).map(createProfileTool),
  }
}

/** What a profile says of the agents that work by it. */
export function describeWork(agent: ConfiguredAgent): Omit<AgentOrder, 'task'> {
  const { name, permissions } = agent
  return {
    agentName: name,
    ...describeConfiguredAgent(agent),
    ...(permissions && { narrowScope: (scope, folder) => narrowToProfile(scope, permissions, folder) }),
  }
}
