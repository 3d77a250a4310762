import type { SessionExtension } from '@loomdesk/engine-agents'
import { type EngineLogger, leveledLog } from '@loomdesk/engine-shared'
import type { SkillsExecutor } from '../tools/index.ts'
import { type Command, CommandCatalogue, findCommands } from './commandCatalogue.ts'
import { writeCommandText } from './commandText.ts'
import { RuleCatalogue } from './ruleCatalogue.ts'
import { writeRulesPrompt, writeSkillsPrompt } from './rulesPrompt.ts'
import { createSkillsExecutor } from './skillsExecutor.ts'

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

/** What people and their projects tell the agents of the engine's own sessions: always, or behind a slash. */
export class UserInstructions {
  readonly rules: RuleCatalogue
  readonly commands: CommandCatalogue
  readonly #logger: EngineLogger | undefined

  constructor({ homeDir, logger }: { homeDir: string; logger?: EngineLogger | undefined }) {
    const home = { homeDir, isIsolated: () => false }
    this.rules = new RuleCatalogue(home)
    this.commands = new CommandCatalogue({ ...home, builtinIds: new Set() })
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

  /** What the agent reads for a text that begins with a command. */
  expand(folder: string, text: string): string {
    try {
      const found = findTypedCommand(() => this.commands.list(folder).commands, text)
      return found ? writeCommandText(found.command, found.typed) : text
    } catch (error) {
      leveledLog(this.#logger, 'warn', 'A command reaches its agent as it was typed', { err: error })
      return text
    }
  }
}
