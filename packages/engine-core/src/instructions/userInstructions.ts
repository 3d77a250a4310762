import type { SessionExtension } from '@loomdesk/engine-agents'
import { type EngineLogger, leveledLog } from '@loomdesk/engine-shared'
import type { SkillsExecutor } from '../tools/index.ts'
import { type Command, CommandCatalogue, findCommands, toCommandId } from './commandCatalogue.ts'
import { loadResources, readCommandText, writeCommandText } from './commandText.ts'
import { RuleCatalogue } from './ruleCatalogue.ts'
import { writeRulesPrompt, writeSkillsPrompt } from './rulesPrompt.ts'
import { createSkillsExecutor } from './skillsExecutor.ts'

/** About two thousand tokens. */
const PROMPT_BUDGET_CHARS = 8_000

/** A skill in a list for a prompt. */
interface SkillManifestEntry {
  id: string
  name: string
  description?: string
  source: Command['source']
}

/** Finds the one command that a text begins with, and what is typed behind it. */
export function findTypedCommand(
  list: () => readonly Command[],
  text: string,
): { command: Command; typed: string } | undefined {
  const [, name, typed = ''] = /^\s*\/(\S+)([^]*)$/.exec(text) ?? []
  if (name === undefined) return undefined
  const [command, ...others] = findCommands(list(), name).filter(({ disabled }) => !disabled)
  return command && others.length === 0 ? { command, typed } : undefined
}

interface UserInstructionsOptions {
  /** The `.tarvo` folder in the person's home. */
  homeDir: string
  /** The folder of skills that come with the program. */
  managedDirectory?: string | undefined
  logger?: EngineLogger | undefined
}

/** What people and their projects tell the agents of the engine's own sessions: always, or behind a slash. */
export class UserInstructions {
  readonly rules: RuleCatalogue
  readonly commands: CommandCatalogue
  readonly #logger: EngineLogger | undefined

  constructor({ homeDir, managedDirectory, logger }: UserInstructionsOptions) {
    const home = { homeDir, isIsolated: () => false }
    this.rules = new RuleCatalogue(home)
    this.commands = new CommandCatalogue({ ...home, managedDirectory, builtinIds: new Set() })
    this.#logger = logger
  }

  createRules(folder: string): SessionExtension {
    return {
      name: 'tarvo-user-rules',
      setup: (api) =>
        api.registerRule({
          id: 'tarvo-user-rules',
          // Written anew for each turn, since the files change at any time.
          content: () => writeRulesPrompt(this.rules.list(folder), ''),
        }),
    }
  }

  createSkills(folder: string): { extension: SessionExtension; executor: SkillsExecutor } {
    const content = () => writeSkillsPrompt(this.commands.list(folder).skills)
    return {
      extension: {
        name: 'tarvo-user-skills',
        setup: (api) => api.registerRule({ id: 'tarvo-user-skills', content }),
      },
      executor: createSkillsExecutor(this.commands, () => folder),
    }
  }

  /** What people can type in a folder, with what an agent reads for it. */
  listRuntimeCommands(folder: string) {
    const commands = this.commands.list(folder).commands.filter(({ disabled }) => !disabled)
    return commands.map((command) => {
      const { id, name, kind, description } = command
      return { id, name, kind, ...(description && { description }), instructions: readCommandText(command) }
    })
  }

  /** The skills of a folder, as many as fit into a prompt. */
  getPromptManifest(folder: string, { budgetChars = PROMPT_BUDGET_CHARS } = {}): SkillManifestEntry[] {
    const entries: SkillManifestEntry[] = []
    let chars = 0
    for (const { id, name, description, disabled, source } of this.commands.list(folder).skills) {
      if (disabled) continue
      const entry: SkillManifestEntry = { id, name, ...(description && { description }), source }
      chars += JSON.stringify(entry).length
      if (chars > budgetChars) break
      entries.push(entry)
    }
    return entries
  }

  /** The text of a skill, or its beginning. Nothing where there is no such skill. */
  loadInstructions(folder: string, id: string, maxChars = Infinity): string | undefined {
    const skill = this.#findSkill(folder, id)
    return skill && readCommandText(skill).slice(0, Math.max(0, maxChars))
  }

  /** A skill with the files that go along, and how much room all that takes. */
  loadBundle(folder: string, id: string, resourceBudgetChars = 32_000) {
    const skill = this.#findSkill(folder, id)
    if (!skill) throw new Error(`Skill '${id}' is not available.`)
    const { resources, loadedChars, truncated } = loadResources(skill, Math.max(0, resourceBudgetChars))
    const budget = {
      promptBudgetChars: PROMPT_BUDGET_CHARS,
      manifestChars: JSON.stringify(this.getPromptManifest(folder)).length,
      resourceBudgetChars,
      loadedResourceChars: loadedChars,
      truncated,
    }
    return { skill, resources, budget }
  }

  #findSkill(folder: string, id: string): Command | undefined {
    return this.commands.list(folder).skills.find((skill) => skill.id === toCommandId(id))
  }

  /** What the agent reads for a text that begins with a command. */
  resolveRuntimeSlashCommand(folder: string, text: string): string {
    try {
      const found = findTypedCommand(() => this.commands.list(folder).commands, text)
      return found ? writeCommandText(found.command, found.typed) : text
    } catch (error) {
      leveledLog(this.#logger, 'warn', 'A command reaches its agent as it was typed', { err: error })
      return text
    }
  }
}
