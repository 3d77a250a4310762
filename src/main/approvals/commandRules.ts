import { recognizeCommand } from './sameCommand.ts'
import { splitPowerShellCommand, splitShellCommand } from './splitCommand.ts'
import { listStartedCommands } from './startedCommands.ts'

/** What a person lets agents run, and what never runs. A rule is the beginning of a command. */
export interface CommandRules {
  allow: readonly string[]
  deny: readonly string[]
}

export type CommandVerdict = 'allow' | 'ask' | 'deny'

/** Judges the commands of one call by the language of the platform's shell. One that is denied denies them all. */
export function classifyShellCommands(
  commands: readonly string[],
  rules: CommandRules,
  platform: NodeJS.Platform = process.platform,
): CommandVerdict {
  const classify = platform === 'win32' ? classifyPowerShellCommand : classifyBashCommand
  let verdict: CommandVerdict = commands.length === 0 ? 'ask' : 'allow'
  for (const command of commands) {
    const own = classify(command, rules)
    if (own === 'deny') return 'deny'
    if (own === 'ask') verdict = 'ask'
  }
  return verdict
}

function classifyBashCommand(command: string, { allow, deny }: CommandRules): CommandVerdict {
  const { segments, unsafe } = splitShellCommand(command)
  const forbidden = [...FACTORY_DENY_COMMANDS, ...deny]
  // As it is written, since a rule may have quotes of its own, and as the shell reads it.
  const commands = [command, ...segments, ...listStartedCommands(command, 'posix')]
  if (commands.some((text) => isForbidden(text, forbidden))) return 'deny'
  if (unsafe || segments.length === 0) return 'ask'
  return segments.every((segment) => matchesAnyCommandRule(segment, allow)) ? 'allow' : 'ask'
}

function classifyPowerShellCommand(command: string, { allow, deny }: CommandRules): CommandVerdict {
  const { segments, unsafe } = splitPowerShellCommand(command)
  const forbidden = deny.map(normalizePowerShell)
  const commands = [command, ...segments, ...listStartedCommands(command, 'powershell')]
  const isDenied = (text: string) =>
    isFactoryDeniedPowerShellCommand(text) || isForbidden(normalizePowerShell(text), forbidden)
  if (commands.some(isDenied)) return 'deny'
  if (unsafe || segments.length === 0) return 'ask'
  const allowed = allow.map(lowerCommandName)
  return segments.every((segment) => matchesAnyCommandRule(lowerCommandName(segment), allowed)) ? 'allow' : 'ask'
}

/** Whether a rule covers a command: "ls" also covers "ls -la" but not "lsof", which "ls*" does. */
export function matchesCommandRule(command: string, rule: string): boolean {
  const text = command.trim()
  const beginning = rule.trim()
  if (beginning === '') return false
  if (beginning.endsWith('*')) return text.startsWith(beginning.slice(0, -1))
  return text.startsWith(beginning) && /^[\s;&|<>]?$/.test(text.charAt(beginning.length))
}

function matchesAnyCommandRule(command: string, rules: readonly string[]): boolean {
  return rules.some((rule) => matchesCommandRule(command, rule))
}

/** Sees through ordinary spellings. Who means to get past a rule finds others. */
function isForbidden(command: string, rules: readonly string[]): boolean {
  const isNamedBy = recognizeCommand(command)
  return rules.some((rule) => matchesCommandRule(command, rule) || isNamedBy(rule.trimStart()))
}

/** Never run, whatever the mode and the person's own rules: they end the machine or take its highest rights. */
const FACTORY_DENY_COMMANDS: readonly string[] = [
  'rm -rf /',
  'rm -rf --no-preserve-root',
  'rm -rf ~',
  'rm -rf $HOME',
  'sudo*',
  'doas',
  'mkfs*',
  'dd if=*',
  'shutdown*',
  'reboot',
  'poweroff',
  'halt',
]

const FACTORY_DENY_POWERSHELL_COMMANDS: readonly string[] = [
  'sudo',
  'runas',
  'shutdown',
  'stop-computer',
  'restart-computer',
  'format-volume',
  'clear-disk',
  'initialize-disk',
  'diskpart',
]

/** Whether PowerShell must never run a command, whose options may stand in any order. */
function isFactoryDeniedPowerShellCommand(command: string): boolean {
  const text = normalizePowerShell(command)
  if (matchesAnyCommandRule(text, FACTORY_DENY_POWERSHELL_COMMANDS)) return true
  if (/^start-process\b/.test(text)) return /(?<!\S)-verb\s+['"]?runas\b/.test(text)
  if (/^set-executionpolicy\b/.test(text)) return /\b(?:bypass|unrestricted)\b/.test(text)
  const removesRoot =
    /^(?:remove-item|ri|rm|rmdir|del|erase)\b/.test(text) &&
    /(?<!\S)-r(?:ecurse)?(?!\S)/.test(text) &&
    /(?<!\S)-fo(?:rce)?(?!\S)/.test(text)
  return removesRoot && /(?<!\S)(['"]?)(?:[a-z]:\\(?:\*\\?)?|\\|(?:\$home|~)(?:\\\*)?)\1(?!\S)/.test(text)
}

/** Unites the spellings that are the same to PowerShell. */
function normalizePowerShell(text: string): string {
  return text.trim().replaceAll('/', '\\').toLowerCase()
}

/** The arguments keep their letter case: to many programs "-d" and "-D" are two things. */
function lowerCommandName(text: string): string {
  return text.trim().replace(/^\S+/, (name) => name.toLowerCase())
}

export interface CommandRuleWarning {
  kind: 'empty' | 'duplicate' | 'too_broad' | 'contradictory'
  rule: string
  /** The deny rule that an allow rule contradicts. */
  other?: string
}

/** Finds what a person may not have meant in their rules. */
export function analyzeCommandRules(allow: readonly string[], deny: readonly string[]): CommandRuleWarning[] {
  return [...findDoubtfulRules(allow), ...findDoubtfulRules(deny), ...findContradictions(allow, deny)]
}

function findDoubtfulRules(rules: readonly string[]): CommandRuleWarning[] {
  const seen = new Set<string>()
  return rules.flatMap((written) => {
    const rule = written.trim()
    if (rule === '') return [{ kind: 'empty', rule: written }]
    const warnings: CommandRuleWarning[] = []
    if (seen.has(rule)) warnings.push({ kind: 'duplicate', rule })
    if (rule.endsWith('*') && rule.slice(0, -1).trim().length < 2) warnings.push({ kind: 'too_broad', rule })
    seen.add(rule)
    return warnings
  })
}

function findContradictions(allow: readonly string[], deny: readonly string[]): CommandRuleWarning[] {
  const denied = deny.map((rule) => rule.trim()).filter((rule) => rule !== '')
  return allow
    .map((rule) => rule.trim())
    .filter((rule) => rule !== '')
    .flatMap((rule) =>
      denied
        .filter((other) => matchesCommandRule(rule, other) || matchesCommandRule(other, rule))
        .map((other): CommandRuleWarning => ({ kind: 'contradictory', rule, other })),
    )
}
