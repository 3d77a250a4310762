import { contributed, type SlashCommand } from '../../contributions/index.ts'

/** What the composer does itself. */
const ownCommands = {
  clear: { description: 'composer.commands.clear' },
  compact: { description: 'composer.commands.compact' },
  help: { description: 'composer.commands.help' },
} as const

type OwnCommand = keyof typeof ownCommands

/** All that can be typed, by name. */
export function listSlashCommands(): [name: string, description: SlashCommand['description']][] {
  const all = [ownCommands, ...contributed().map(({ slashCommands }) => slashCommands ?? {})]
  return all.flatMap(Object.entries).map(([name, { description }]) => [`/${name}`, description])
}

interface TypedCommand {
  /** Undefined for what a subject does. */
  own?: OwnCommand
  run?: SlashCommand['run']
  /** What stands behind it. */
  text: string
}

/** The command that a text is, in place of a prompt. Everything else is sent, also when it begins with a slash. */
export function matchSlashCommand(input: string): TypedCommand | undefined {
  const [, name = '', text = ''] = /^\/(\S+)\s*(.*)$/s.exec(input.trim()) ?? []
  if (isOwn(name)) return text === '' ? { own: name, text } : undefined
  const command = findContributed(name)
  return command?.run && (text === '' || command.takesText) ? { run: command.run, text } : undefined
}

/** An agent at work would take it for a part of its task. */
export function isAgentCommand(input: string): boolean {
  const [, name = ''] = /^\/(\S+)/.exec(input.trim()) ?? []
  const command = findContributed(name)
  return command !== undefined && !command.run
}

const isOwn = (name: string): name is OwnCommand => Object.hasOwn(ownCommands, name)

function findContributed(name: string): SlashCommand | undefined {
  const all = contributed().flatMap(({ slashCommands }) => Object.entries(slashCommands ?? {}))
  return all.find(([known]) => known === name)?.[1]
}
