/** Begins what runs commands or evaluates a text: `$(ls)`, `$x[1]`, `${x@P}`. Braces around a mere name do neither. */
const evaluation = /`|\$\(|\$[^\s$/]*\[|\$\{(?!\w+\})/y

/** Nobody sees them, and bash uses some of them itself: behind one, it takes an escaped `$` for a real one. */
const hiddenCharacter = /(?![\t\n])\p{Cc}/u

/** In the locales GBK and Big5, such a backslash is the second half of a character, and escapes nothing. */
const doubtfulBackslash = /\P{ASCII}\\/u

/**
 * Whether it takes more than reading a command line to know what it does: it runs the output of other commands, writes
 * to files, or hides a part of itself.
 */
export function shellIsUnverifiable(command: string | undefined): boolean {
  if (!command || hiddenCharacter.test(command) || doubtfulBackslash.test(command)) return true
  let quote: string | undefined
  let isWordStart = true
  for (let index = 0; index < command.length; index += 1) {
    const char = command.charAt(index)
    const next = command.charAt(index + 1)
    if (quote === "'") {
      if (char === quote) quote = undefined
      continue
    }
    if (char === '\\') {
      // A line that goes on in the next one: the shell joins them, and with them a `$` and its bracket.
      if (next === '\n' && !/\s/.test(command.charAt(index - 1))) return true
      if (next !== '\n') isWordStart = false
      index += 1
      continue
    }
    evaluation.lastIndex = index
    if (evaluation.test(command)) return true
    if (quote === '"') {
      if (char === quote) quote = undefined
      continue
    }
    // In parentheses, zsh runs commands also in the middle of a word.
    if (/[<>()]/.test(char) || (char === '$' && /['"]/.test(next)) || (char === '#' && isWordStart)) return true
    if (char === '"' || char === "'") quote = char
    isWordStart = /[\s;&|]/.test(char)
  }
  return quote !== undefined
}
