/** Writes the file that tells a Linux desktop about a program. */
export function formatDesktopEntry(fields: Record<string, string>): string {
  const lines = Object.entries({ Type: 'Application', ...fields }).map(
    ([key, value]) => `${key}=${value.replaceAll('\\', '\\\\').replaceAll('\n', String.raw`\n`)}\n`,
  )
  return `[Desktop Entry]\n${lines.join('')}`
}

/** A program with its arguments, for the field "Exec". */
export function quoteCommand(command: readonly string[]): string {
  const quoted = command.map((word) => `"${word.replaceAll(/["`$\\]/g, String.raw`\$&`).replaceAll('%', '%%')}"`)
  // GNOME looks for the first word before it resolves the percent signs in it.
  return ['env', ...quoted].join(' ')
}
