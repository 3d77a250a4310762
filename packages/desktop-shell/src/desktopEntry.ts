/** Writes the file that tells a Linux desktop about a program. */
export function formatDesktopEntry(fields: Record<string, string>): string {
  const lines = Object.entries({ Type: 'Application', ...fields }).map(
    ([key, value]) => `${key}=${value.replaceAll('\\', '\\\\').replaceAll('\n', String.raw`\n`)}\n`,
  )
  return `[Desktop Entry]\n${lines.join('')}`
}

/** A program with its arguments, for the field "Exec". */
export function quoteCommand(command: readonly string[]): string {
  const words = command.map(quoteWord).join(' ')
  // GNOME looks for the program before it resolves the percent signs in its path.
  return command[0]?.includes('%') ? `env ${words}` : words
}

/**
 * Quotes a word only where that is needed. Without GNOME or KDE, `xdg-open` opens links, and takes quotation marks for
 * a part of the path.
 */
function quoteWord(word: string): string {
  if (/^[\p{L}\p{N}_@+=:,./-]+$/u.test(word)) return word
  return `"${word.replaceAll(/["`$\\]/g, String.raw`\$&`).replaceAll('%', '%%')}"`
}
