import { QUOTED, readCommands, splitPowerShellCommand, splitShellCommand, type ShellLanguage } from './splitCommand.ts'

/**
 * The simple commands of a command line as the shell reads them, with those that they start in turn: `env sudo ls`,
 * `sh -c "sudo ls"`. A program that is named by its path is listed by its name as well.
 */
export function listStartedCommands(line: string, language: ShellLanguage, depth = MAX_DEPTH): string[] {
  const { segments } = language === 'posix' ? splitShellCommand(line) : splitPowerShellCommand(line)
  return segments.flatMap((segment) => readCommands(segment, language)).flatMap((text) => follow(text, language, depth))
}

/** How many programs that start each other are followed. Nobody starts more by mistake. */
const MAX_DEPTH = 8

const shells = new Set(['sh', 'bash', 'dash', 'zsh', 'ksh', 'mksh', 'fish', 'su', 'pwsh', 'powershell', 'cmd'])
const starters = new Set('busybox command env exec ionice nice nohup setsid stdbuf time timeout xargs'.split(' '))

/** The next word is their value, and for `command -v` the name of a program that does not run. */
const optionWithValue = /^-[CIVadfosuv]$/

function follow(text: string, language: ShellLanguage, depth: number): string[] {
  const [program = '', ...words] = text.trim().split(' ')
  const name = program.replace(/^.*[/\\]/, '').replace(/\.exe$/i, '')
  const start = findStart(name.toLowerCase(), words)
  const commands = name === program ? [text] : [text, [name, ...words].join(' ')]
  if (start === undefined || depth === 0) return commands
  const started = words.slice(start.at).join(' ')
  if (!start.isLine) return [...commands, ...follow(started, language, depth - 1)]
  return [...commands, ...listStartedCommands(started.replaceAll(QUOTED, ' '), language, depth - 1)]
}

/** Finds where in its arguments a program is told what to start, and whether that is a whole command line. */
function findStart(name: string, words: readonly string[]): { at: number; isLine: boolean } | undefined {
  if (name === 'eval') return { at: 0, isLine: true }
  const isShell = shells.has(name)
  const option = isShell ? /^(?:-\w*c[eiluvx]{0,4}|-command|\/c)$/i : name === 'find' && /^-(?:exec|ok)(?:dir)?$/
  if (option) {
    const at = words.findIndex((word) => option.test(word)) + 1
    return at === 0 ? undefined : { at, isLine: isShell }
  }
  if (!starters.has(name)) return undefined
  const isSetting = (word: string, at: number) => /^[-\d]|=/.test(word) || optionWithValue.test(words[at - 1] ?? '')
  const at = words.findIndex((word, index) => !isSetting(word, index))
  return at === -1 ? undefined : { at, isLine: false }
}
