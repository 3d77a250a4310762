import { type AgentTool, type AgentToolContext, createTool, type ToolDeclaration } from '@loomdesk/engine-shared'
import { z } from 'zod'
import type { ToolConfiguration } from './toolConfiguration.ts'
import { runWithin } from './toolOperation.ts'

const skillsInputSchema = z.object({
  skill: z.string().describe('The name of the skill.'),
  args: z.string().nullish().describe('What the skill is to work on.'),
})

const DESCRIPTION =
  'Execute a skill within the main conversation. When users ask you to perform tasks, check if any available skills match. When users reference a slash command, invoke it with this tool. Input: `skill` (required) and optional `args`. Example: `skill: "pdf"`, `skill: "commit", args: "-m \\"Fix bug\\""`, `skill: "review-pr", args: "123"`, `skill: "ms-office-suite:pdf"`. When a skill matches the user\'s request, invoking this tool is a blocking requirement before any other response. Never mention a skill without invoking this tool.'

/** The names of all skills go with each request, and a cloned project may bring thousands. */
const NAMES_BUDGET_CHARS = 16_000

/** It only hands over what the person and the project have written for agents. */
export const skillsDeclaration: ToolDeclaration = { owner: 'application', effects: [], asks: 'itself', parallel: true }

/** Answers the text of a skill. */
export interface SkillsExecutor {
  (skill: string, args: string | undefined, context: AgentToolContext): Promise<string>
  /** Read for each request: skills come and go at any time. */
  readonly configuredSkills?: readonly { name: string; disabled?: boolean }[]
}

/** Lets an agent take up a skill by itself. Its description names those that are there. */
export function createSkillsTool(
  execute: SkillsExecutor,
  { skillsTimeoutMs = 15_000 }: ToolConfiguration = {},
): AgentTool {
  const tool = createTool({
    name: 'skills',
    description: DESCRIPTION,
    inputSchema: skillsInputSchema,
    declaration: skillsDeclaration,
    maxRetries: 0,
    timeoutMs: skillsTimeoutMs,
    execute: ({ skill, args }, context) =>
      runWithin('Skills operation', skillsTimeoutMs, context, (bounded) => execute(skill, args || undefined, bounded)),
  })
  return Object.defineProperty(tool, 'description', {
    enumerable: true,
    get() {
      const names = (execute.configuredSkills ?? []).flatMap(({ name, disabled }) => (disabled ? [] : name))
      return names.length === 0 ? DESCRIPTION : `${DESCRIPTION} Available skills: ${listNames(names)}.`
    },
  })
}

function listNames(names: readonly string[]): string {
  let length = 0
  const named = names.filter((name) => (length += name.length) <= NAMES_BUDGET_CHARS)
  const others = names.length - named.length
  return named.join(', ') + (others > 0 ? `, and ${others} more` : '')
}
