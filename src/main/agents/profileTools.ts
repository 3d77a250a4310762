import {
  delegationDeclaration,
  filterToolsForConfiguredAgent,
  isSameSkill,
  type LateToolFamily,
  SpawnInput,
} from '@loomdesk/engine-core'
import { type AgentTool, createTool, isRecord } from '@loomdesk/engine-shared'
import type { ConfiguredAgent } from '../profiles/index.ts'
import { narrowToProfile } from './profileScope.ts'
import type { AgentOrder, SubAgents } from './subAgents.ts'

const ProfileInput = SpawnInput.pick({ task: true, description: true, background: true })

interface Needs {
  subAgents: SubAgents
  /** Those that a session can call, as their files stand now. */
  listAgents(sessionId: string): readonly ConfiguredAgent[]
}

/** The agents that people describe in files, each as a tool. Their files change at any time, so each search reads them anew. */
export function createProfileTools({ subAgents, listAgents }: Needs, sessionId: string): LateToolFamily {
  const createProfileTool = (agent: ConfiguredAgent): AgentTool =>
    createTool({
      name: agent.toolName,
      description: `Let the agent "${agent.name}" do a task, and read its answer. What it is for: ${agent.description}`,
      inputSchema: ProfileInput,
      declaration: delegationDeclaration,
      maxRetries: 0,
      execute: (input, context) => subAgents.run({ ...input, ...describeWork(agent) }, context),
    })
  return {
    identity: 'configured-agents',
    isLoose: true,
    category: 'collaboration',
    permissions: ['agents.spawn'],
    listTools: async () => listAgents(sessionId).map(createProfileTool),
  }
}

function describeWork(agent: ConfiguredAgent): Omit<AgentOrder, 'task'> {
  const { name, models, reasoningEffort, systemPrompt, maxIterations, tools, permissions } = agent
  return {
    agentName: name,
    models: models.length > 0 ? models : [{ reasoningEffort }],
    config: {
      systemPrompt,
      ...(maxIterations && { maxIterations }),
      ...(tools && { loadedTools: tools, enableTools: tools.length + (agent.skills ?? []).length > 0 }),
    },
    limitTools: (offered) => limitSkills(filterToolsForConfiguredAgent(offered, agent), agent.skills),
    ...(permissions && { narrowScope: (scope, folder) => narrowToProfile(scope, permissions, folder) }),
  }
}

function limitSkills(tools: readonly AgentTool[], skills: readonly string[] | undefined): readonly AgentTool[] {
  if (!skills) return tools
  return tools.map((tool) =>
    tool.name !== 'skills'
      ? tool
      : {
          ...tool,
          description: `${tool.description} You may use only these: ${skills.join(', ') || 'none'}.`,
          async execute(input, context) {
            if (!isRecord(input) || typeof input.skill !== 'string') return tool.execute(input, context)
            const { skill } = input
            const allowed = skills.find((name) => isSameSkill(name, skill))
            if (allowed === undefined) throw new Error(`This agent may not use the skill "${skill}".`)
            // Without its owner, the name could mean the skill of another one.
            return tool.execute({ ...input, skill: allowed.includes(':') ? allowed : skill }, context)
          },
        },
  )
}
