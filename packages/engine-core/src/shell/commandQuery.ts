import type { ShellCommand } from './command.ts'

const PREVIEW_LIMIT = 300

/** A command as people read it, and as the rules about commands match it. */
export function formatRunCommandQuery(command: ShellCommand): string {
  if (typeof command === 'string') return command
  return [command.command, ...(command.args ?? [])].map(quoteWord).join(' ')
}

/** Names a command in a result. The model still has the whole of it in its call. */
export function formatRunCommandQueryPreview(command: ShellCommand): string {
  const query = formatRunCommandQuery(command)
  const hiddenCount = query.length - PREVIEW_LIMIT
  if (hiddenCount <= 0) return query
  const start = query.slice(0, PREVIEW_LIMIT).toWellFormed()
  return `${start} ... [command truncated: ${hiddenCount} more chars; full command is in the tool call input]`
}

/** Without quotes, a program called "ls /../run" would pass for "ls", and the argument "a;ls" for two commands. */
function quoteWord(word: string): string {
  return word === '' || /[\s";&|]/.test(word) ? JSON.stringify(word) : word
}
