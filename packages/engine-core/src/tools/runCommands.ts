/*
 * Builds the tool that runs command lines and programs, and the declaration from which approvals
 * learn what a call would run. Both read the input by one schema: the declaration parses the raw
 * input and turns each command into text and arguments, while the tool hands the parsed commands
 * to the shell executor.
 */
import { createTool, type AgentTool, type ToolCommand } from '@loomdesk/engine-shared'
import { z } from 'zod'
import { findFolderTarget } from '../access/index.ts'
import {
  coalesceAdjacentStringHeredocs,
  COMMAND_ENDING_MS,
  COMMAND_TIMEOUT_MS,
  executeShellCommands,
  formatRunCommandQuery,
  structuredCommandSchema,
  type ShellCommand,
  type ShellExecutor,
} from '../shell/index.ts'
import type { DeclareTool, ToolConfiguration } from './toolConfiguration.ts'
import { filledText } from './filledText.ts'

const commandSchema = z.union([
  z.string().describe("A command line for the platform's shell."),
  structuredCommandSchema.extend({ command: filledText.describe('A program, run without a shell.') }),
])

/** Approvals are told the commands of a call by this schema, too. So what it refuses must never run. */
const runCommandsInputSchema = z.object({
  commands: z.array(commandSchema).min(1).describe('All of them run at the same time.'),
})

export const declareRunCommands: DeclareTool = (cwd) => ({
  owner: 'application',
  effects: ['run'],
  targets: () => findFolderTarget(cwd),
  commands(input) {
    // Input that the schema refuses, such as an empty list, names no commands here instead of
    // throwing.
    const { data } = runCommandsInputSchema.safeParse(input)
    return data ? coalesceAdjacentStringHeredocs(data.commands).map(toToolCommand) : []
  },
})

function toToolCommand(command: ShellCommand): ToolCommand {
  if (typeof command === 'string') return { command }
  // Missing arguments become an empty list, which still tells a program from a shell text: that
  // one carries no args at all.
  return { command: formatRunCommandQuery(command), args: command.args ?? [] }
}

export function createRunCommandsTool(
  executor: ShellExecutor,
  { cwd = process.cwd(), bashTimeoutMs }: ToolConfiguration = {},
): AgentTool {
  // One value feeds the description, the executor and the tool's own limit. With 90_000, agents
  // read "90 seconds", and the tool's limit lies two ending periods later, so that a command can
  // be stopped before the whole call times out.
  const timeoutMs = bashTimeoutMs ?? COMMAND_TIMEOUT_MS
  return createTool({
    name: 'run_commands',
    description: `Run commands in the workspace folder. A text runs through the platform's shell, which is PowerShell on Windows; a program with its list of arguments runs without a shell, so nothing needs quoting. The commands of one call run at the same time, each in a shell of its own: join commands that depend on each other with "&&". Nobody can answer prompts. A command is stopped after ${timeoutMs / 1000} seconds, and what it started in the background ends with it: start servers and whatever else has to go on with background_job. To read, search or edit files, use the tools made for it.`,
    inputSchema: runCommandsInputSchema,
    // Approvals read the commands only in the form of the schema.
    mendInput: (input) => input,
    declaration: declareRunCommands(cwd),
    timeoutMs: timeoutMs + 2 * COMMAND_ENDING_MS,
    execute({ commands }, context) {
      // Goes by whether a limit was given, so a configured one that equals the default still
      // counts as "configuration".
      const timeoutSource = bashTimeoutMs === undefined ? 'default' : 'configuration'
      return executeShellCommands(commands, { executor, cwd, context, timeoutMs, timeoutSource })
    },
  })
}
