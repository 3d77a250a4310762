import { formatRunCommandQuery } from '@loomdesk/engine-core/shell'
import { isRecord, type ToolCallFacts } from '@loomdesk/engine-shared'

/**
 * Every command that a call may run, for the rules that forbid some. Where the tool does not tell them reliably, the usual
 * fields of the input are read as well: a guess may refuse a call, but never allow one.
 */
export function findPossibleCommands({ owner, effects, commands }: ToolCallFacts, input: unknown): string[] {
  const told = commands.map(({ command }) => command)
  const runsNothing = effects !== undefined && !effects.includes('run')
  if (owner === 'application' && (told.length > 0 || runsNothing)) return told
  return [...told, ...guessCommands(input)]
}

function guessCommands(input: unknown): string[] {
  if (typeof input === 'string') return [input]
  if (Array.isArray(input)) return input.flatMap(guessCommands)
  if (!isRecord(input)) return []
  const { command = input.cmd, commands, args } = input
  const [program, ...words] = [command, args].flat().filter((word) => typeof word === 'string')
  const joined = program === undefined ? [] : [formatRunCommandQuery({ command: program, args: words })]
  return [...guessCommands(command), ...joined, ...guessCommands(commands)]
}

/** What a person allows together with a call: each of its commands or sites, or the tool as a whole. */
export function listSubjects({ commands, sites = [] }: ToolCallFacts): readonly (string | undefined)[] {
  const subjects = [...commands.map(({ command }) => command), ...sites]
  return subjects.length > 0 ? subjects : [undefined]
}
