interface SlashCommand {
  command: string
  descriptionKey: `composer.commands.${'clear' | 'help'}`
}

/** What the composer does itself instead of sending it. */
export const SLASH_COMMANDS = [
  { command: '/clear', descriptionKey: 'composer.commands.clear' },
  { command: '/help', descriptionKey: 'composer.commands.help' },
] as const satisfies readonly SlashCommand[]

export const SLASH_COMMAND_NAMES = SLASH_COMMANDS.map(({ command }) => command)

/** The command that the text is. Everything else is a prompt, also when it begins with a slash. */
export function matchSlashCommand(input: string): (typeof SLASH_COMMAND_NAMES)[number] | undefined {
  const text = input.trim()
  return SLASH_COMMAND_NAMES.find((command) => command === text)
}
