/*
 * Offers skills to an agent as a tool whose description changes with the catalogue. Reading the
 * description lists the recent enabled skills, while a call searches the full list of the folder
 * and writes the text of the one skill that matches. Both ask for the folder at that moment, so
 * nothing is kept between requests.
 */
import { type AgentTool, createTool } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { type Command, type CommandCatalogue, findCommands } from './commandCatalogue.ts'
import { writeCommandText } from './commandText.ts'

/**
 * `args` may be null as well as absent; `execute` turns both into an empty text.
 */
const SkillsInput = z.object({
  skill: z.string().describe('The name of the skill.'),
  args: z.string().nullish().describe('What the skill is to work on.'),
})

const DESCRIPTION =
  'Execute a skill within the main conversation. When users ask you to perform tasks, check if any available skills match. When users reference a slash command, invoke it with this tool. Input: `skill` (required) and optional `args`. Example: `skill: "pdf"`, `skill: "commit", args: "-m \\"Fix bug\\""`, `skill: "review-pr", args: "123"`, `skill: "ms-office-suite:pdf"`. When a skill matches the user\'s request, invoking this tool is a blocking requirement before any other response. Never mention a skill without invoking this tool.'

/** Lets an agent take up a skill by itself. Its description names those that are there with each request. */
export function createSkillsTool(catalogue: CommandCatalogue, getFolder: () => string | undefined): AgentTool {
  const tool = createTool({
    name: 'skills',
    description: DESCRIPTION,
    inputSchema: SkillsInput,
    // It only hands over what the person and the project have written for agents.
    declaration: { owner: 'application', effects: [], asks: 'itself', parallel: true },
    maxRetries: 0,
    execute: ({ skill, args }) => writeCommandText(findSkill(catalogue.list(getFolder()).skills, skill), args ?? ''),
  })
  // Replaces the fixed description with a getter. It stays enumerable so that a spread still
  // carries it, but such a copy holds the text of that moment.
  return Object.defineProperty(tool, 'description', {
    enumerable: true,
    get: () => {
      const names = catalogue.listRecentSkills(getFolder()).filter(({ disabled }) => !disabled)
      return names.length === 0 ? DESCRIPTION : `${DESCRIPTION} Available skills: ${nameAll(names)}.`
    },
  })
}

const listIds = (skills: readonly Command[]) => skills.map(({ id }) => id).join(', ')
const nameAll = (skills: readonly Command[]) => skills.map(({ name }) => name).join(', ')

function findSkill(skills: readonly Command[], name: string): Command {
  // Catches names such as `/` or blanks, of which nothing is left once the slashes are gone. The
  // lookup itself gets the name as it was given.
  if (name.trim().replace(/^\/+/, '') === '') throw new Error('Missing skill name.')
  const found = findCommands(skills, name)
  const enabled = found.filter(({ disabled }) => !disabled)
  // Falls back to disabled matches so that the errors below can tell a skill that is switched off
  // from one that does not exist.
  const [first] = enabled.length > 0 ? enabled : found
  if (!first) {
    const available = nameAll(skills.filter(({ disabled }) => !disabled))
    const help = available === '' ? 'No skills are currently available.' : `Available skills: ${available}`
    throw new Error(`Skill "${name}" not found. ${help}`)
  }
  // Lists ids, since the names of several matches may be equal.
  if (enabled.length > 1) throw new Error(`Skill "${name}" is ambiguous. Use one of: ${listIds(enabled)}`)
  if (enabled.length === 1) return first
  if (found.length === 1) throw new Error(`Skill "${first.name}" is configured but disabled.`)
  throw new Error(`Skill "${name}" is ambiguous, and all matches are disabled: ${listIds(found)}`)
}
