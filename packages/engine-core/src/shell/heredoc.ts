import type { ShellCommand } from './command.ts'

/** A here-document whose delimiter may be quoted or escaped. Three signs make a here-string, which has no end to look for. */
const HEREDOC = /(?<!<)<<-?[ \t]*(?:\\?(\w+)|'([^'\n]+)'|"([^"\n]+)")/

/** As `coalesceSplitHeredocCommands`, for a list in which other commands stand between command lines. */
export function coalesceAdjacentStringHeredocs(commands: readonly ShellCommand[]): ShellCommand[] {
  const joined: ShellCommand[] = []
  let lines: string[] = []
  for (const command of commands) {
    if (typeof command === 'string') {
      lines.push(command)
      continue
    }
    joined.push(...coalesceSplitHeredocCommands(lines), command)
    lines = []
  }
  return [...joined, ...coalesceSplitHeredocCommands(lines)]
}

/** Models send the lines of a here-document as commands of their own. This makes one command of them again. */
function coalesceSplitHeredocCommands(commands: readonly string[]): string[] {
  const joined: string[] = []
  for (let index = 0; index < commands.length; index += 1) {
    const command = commands[index] ?? ''
    const delimiter = findOpenDelimiter(command)
    const end = commands.findIndex((later, at) => at > index && later.trim() === delimiter)
    if (delimiter === undefined || end === -1) {
      joined.push(command)
      continue
    }
    // The shell takes the delimiter only when it stands alone in its line.
    joined.push([...commands.slice(index, end), delimiter].join('\n'))
    index = end
  }
  return joined
}

function findOpenDelimiter(command: string): string | undefined {
  const match = HEREDOC.exec(command)
  const delimiter = match?.slice(1).find((name) => name !== undefined)
  const isClosed = command
    .split('\n')
    .slice(1)
    .some((line) => line.trim() === delimiter)
  return isClosed ? undefined : delimiter
}
