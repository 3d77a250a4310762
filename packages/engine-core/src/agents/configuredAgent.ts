/*
 * Turns an agent that people have described in a file into a tool others can call, and into the
 * settings it runs with. The tool passes its checked input straight to the `run` it was given. The
 * settings hold the models to try in order, the prompt and limits, and a function that cuts the
 * offered tools down, first by the agent's configuration and then by its skills.
 */
import { type AgentTool, type AgentToolContext, createTool, isRecord } from '@loomdesk/engine-shared'
import type { z } from 'zod'
import { isSameSkill } from '../instructions/index.ts'
import { filterToolsForConfiguredAgent } from '../tools/index.ts'
import type { ConfiguredAgentConfig } from './agentConfigFile.ts'
import type { WantedModel } from './agentModel.ts'
import { delegationDeclaration } from './spawnAgentTool.ts'

/** The tool by which others hand work to an agent that people have described. */
export function createConfiguredAgentTool<Input extends z.ZodType>(
  { toolName, name, description }: ConfiguredAgentConfig & { toolName: string },
  inputSchema: Input,
  run: (order: z.output<Input>, context: AgentToolContext) => Promise<unknown>,
): AgentTool {
  return createTool({
    name: toolName,
    description: `Let the agent "${name}" do a task, and read its answer. What it is for: ${description}`,
    inputSchema,
    declaration: delegationDeclaration,
    maxRetries: 0,
    execute: run,
  })
}

/** Says on which models a configured agent works, with which prompt and with which tools. */
export function describeConfiguredAgent(agent: ConfiguredAgentConfig) {
  const { models, reasoningEffort, systemPrompt, maxIterations, tools, skills = [] } = agent
  // Without models there is still one entry, so that a loop over them runs once. It names no
  // model, and `resolveAgentModel` answers that with the parent's own, plus the effort if one is
  // set.
  const wanted: readonly WantedModel[] = models.length > 0 ? models : [{ reasoningEffort }]
  return {
    models: wanted,
    config: {
      systemPrompt,
      ...(maxIterations && { maxIterations }),
      ...(tools && { loadedTools: tools, enableTools: tools.length + skills.length > 0 }),
    },
    limitTools: (offered: readonly AgentTool[]) =>
      limitSkills(filterToolsForConfiguredAgent(offered, agent), agent.skills),
  }
}

/**
 * No list leaves the tools as they are, while an empty list refuses each named skill and tells the
 * model "none".
 */
function limitSkills(tools: readonly AgentTool[], skills: readonly string[] | undefined): readonly AgentTool[] {
  if (!skills) return tools
  return tools.map((tool) =>
    tool.name !== 'skills'
      ? tool
      : {
          ...tool,
          description: `${tool.description} You may use only these: ${skills.join(', ') || 'none'}.`,
          async execute(input, context) {
            // Input that names no skill goes on unchanged, so the tool itself answers for it.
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
