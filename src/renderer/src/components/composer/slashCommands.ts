import type { ParseKeys } from 'i18next'
import type { BuiltinCommand } from '../../../../shared/builtinCommands.ts'

/** What the composer does itself instead of sending it. */
const OWN_COMMANDS = [
  { command: '/clear', descriptionKey: 'composer.commands.clear' },
  { command: '/compact', descriptionKey: 'composer.commands.compact' },
  { command: '/help', descriptionKey: 'composer.commands.help' },
  { command: '/aside', descriptionKey: 'composer.commands.aside' },
  { command: '/answer', descriptionKey: 'composer.commands.answer' },
  { command: '/goal', descriptionKey: 'composer.commands.goal' },
] as const

/** What is sent, and begins a turn of its own. */
const AGENT_COMMANDS = [
  { command: '/recordar', descriptionKey: 'composer.commands.remember' },
  { command: '/olvidar', descriptionKey: 'composer.commands.forget' },
  { command: '/memoria', descriptionKey: 'composer.commands.memory' },
  { command: '/style', descriptionKey: 'composer.commands.style' },
] as const

export const SLASH_COMMANDS: readonly { command: BuiltinCommand; descriptionKey: ParseKeys }[] = [
  ...OWN_COMMANDS,
  ...AGENT_COMMANDS,
]

/** What stands behind the others makes them a prompt. */
const takesText = ['/aside', '/goal']

interface OwnCommand {
  command: (typeof OWN_COMMANDS)[number]['command']
  /** What stands behind it. */
  argument: string
}

/** The command of the composer that the text is. Everything else is a prompt, also when it begins with a slash. */
export function matchSlashCommand(input: string): OwnCommand | undefined {
  const [, name, argument = ''] = /^(\S+)\s*(.*)$/s.exec(input.trim()) ?? []
  const own = OWN_COMMANDS.find(({ command }) => command === name)
  return own && (argument === '' || takesText.includes(own.command)) ? { command: own.command, argument } : undefined
}

/** An agent at work would take it for a part of its task. */
export function isAgentCommand(input: string): boolean {
  const [name] = input.trim().split(/\s/, 1)
  return AGENT_COMMANDS.some(({ command }) => command === name)
}
