import {
  coalesceAdjacentStringHeredocs,
  formatRunCommandQuery,
  RunCommandsInputSchema,
  type ShellCommand,
} from '@loomdesk/engine-core'

export interface CommandCandidate {
  /** The text that is shown, and that the rules judge. */
  command: string
  /** For a program that runs without a shell. */
  args?: string[]
}

/** The commands that a tool call would run, as they would run. The tool refuses what has none. */
export function extractToolCommands(toolName: string, input: unknown): CommandCandidate[] {
  if (toolName !== 'run_commands') return []
  const { data } = RunCommandsInputSchema.safeParse(input)
  return data ? coalesceAdjacentStringHeredocs(data.commands).map(toCandidate) : []
}

function toCandidate(command: ShellCommand): CommandCandidate {
  if (typeof command === 'string') return { command }
  return { command: formatRunCommandQuery(command), args: command.args ?? [] }
}

/** What a person allows together with a call: each of its commands, or the tool as a whole. */
export function listSubjects(commands: readonly CommandCandidate[]): readonly (string | undefined)[] {
  return commands.length > 0 ? commands.map(({ command }) => command) : [undefined]
}
