import { shellIsUnverifiable } from '@loomdesk/engine-core/shell'

export type ShellLanguage = 'posix' | 'powershell'

export interface SplitCommand {
  /** The simple commands, as they are written. */
  segments: string[]
  /** The text may do more than its segments say. */
  unsafe: boolean
}

/** Cuts a command line of a POSIX shell where one command ends and the next begins. */
export function splitShellCommand(command: string): SplitCommand {
  const { segments, tokens } = cut(command, posixToken)
  const unsafe = shellIsUnverifiable(command) || tokens.some(isPosixTokenUnsafe) || segments.some(evaluatesArguments)
  return { segments, unsafe }
}

/** Cuts a command line of PowerShell where one command ends and the next begins. */
export function splitPowerShellCommand(command: string): SplitCommand {
  const { segments, tokens } = cut(command, powerShellToken)
  return { segments, unsafe: tokens.some(isPowerShellTokenUnsafe) }
}

/**
 * The commands in a segment as the shell reads them: without quotes, escapes and superfluous blanks, and without what may
 * stand before a command, such as a bracket, "then" or an assignment.
 */
export function readCommands(segment: string, language: ShellLanguage): string[] {
  const tokens = segment.match(language === 'posix' ? posixToken : powerShellToken) ?? []
  const escape = language === 'posix' ? '\\' : '`'
  return tokens
    .map((token) => readToken(token, escape))
    .join('')
    .replace(/\s+/g, ' ')
    .split(commandStart)
    .map((text) => text.replace(commandPrefix, '').replace(folderContent, '/'))
}

/** An escaped character, a quotation, an operator, blanks, or a run of anything else. Together they are the whole text. */
const posixToken = /\\[^]?|'[^']*'?|"(?:\\[^]?|[^"\\])*"?|&&?|\|\|?|[;\n]|[^\S\n]+|[^\\'"&|;\s]+/g

/** PowerShell takes typographic quotes for straight ones, and the backtick escapes nothing in single quotes. */
const powerShellToken =
  /`(?:\r\n|[^])?|['‘’‚‛][^'‘’‚‛]*['‘’‚‛]?|["“”„](?:`[^]?|[^`"“”„])*["“”„]?|&&?|\|\|?|[;\r\n]|[^\S\r\n]+|[^`'‘’‚‛"“”„&|;\s]+/g

const operator = /^[&|;\r\n]/
const quote = /^['"‘’‚‛“”„]/

function cut(command: string, token: RegExp): { segments: string[]; tokens: string[] } {
  const tokens = command.match(token) ?? []
  const segments = ['']
  for (const text of tokens) {
    if (operator.test(text)) segments.push('')
    else segments[segments.length - 1] += text
  }
  return { segments: segments.map((segment) => segment.trim()).filter((segment) => segment !== ''), tokens }
}

/** A backslash that escapes nothing, and blanks that are none to the shell: they belong to the program's name. */
function isPosixTokenUnsafe(token: string): boolean {
  return token === '\\' || /^\s*[^\S \t\n]/.test(token)
}

/** Commands of a shell itself that take names of variables, or numbers, which zsh and mksh calculate. */
const variableCommands: ReadonlySet<string> = new Set(
  [
    '[ [[ test printf print read getln getopts mapfile readarray wait set unset let',
    'declare typeset export local global readonly integer float',
    'exit bye logout return break continue shift ulimit',
  ].flatMap((names) => names.split(' ')),
)

/** The shell runs the commands in the index of such a name, `a[$(ls)]`, also when it is quoted or filled in. */
function evaluatesArguments(segment: string): boolean {
  const [name = ''] = segment.split(/\s/, 1)
  return variableCommands.has(name) && /\S\[|(?<!\$)[*?{]|(?<!\S)-v/.test(segment.replace(/['"\\]/g, ''))
}

function isPowerShellTokenUnsafe(token: string, index: number, tokens: readonly string[]): boolean {
  const first = token.charAt(0)
  if (first === '`') return token.length === 1 || isReadByCmd(token.slice(1))
  // Behind "--%", the rest of the line has other quotes.
  if (!quote.test(first)) return token === '&' || /[<>{}(#]|[-–—―]{2}%/.test(token)
  const isClosedByItself = /['"]/.test(first) && token.length > 1 && token.endsWith(first)
  const isHereString = tokens[index - 1]?.endsWith('@') === true
  const text = token.slice(1, -1)
  return !isClosedByItself || isHereString || (first === '"' && text.includes('$(')) || isReadByCmd(text)
}

/** Windows runs a batch file through cmd, which looks for operators once more, and PowerShell quotes only blanks. */
function isReadByCmd(text: string): boolean {
  return /[&|<>]/.test(text) && /^\S*$|["%]/.test(text)
}

/** Stands for a character that means nothing because it is quoted. */
export const QUOTED = '␣'

function readToken(token: string, escape: string): string {
  const first = token.charAt(0)
  if (first === escape) return /^[\r\n]/.test(token.slice(1)) ? '' : hideSyntax(token.slice(1))
  if (!quote.test(first)) return token
  const text = token.slice(1).replace(/['"‘’‚‛“”„]$/, '')
  return hideSyntax(first === "'" ? text : text.replaceAll(escape, ''))
}

function hideSyntax(text: string): string {
  return text.replace(/[\s(){}`]/g, QUOTED)
}

const commandStart = /[()`]|(?<!\S)\{\}?/
const commandPrefix = /^(?:(?:!|\w+\+?=\S*|if|then|elif|else|while|until|do|time)? )+/

/** "/*" is as much as "/". */
const folderContent = /\/\*(?!\S)/g
