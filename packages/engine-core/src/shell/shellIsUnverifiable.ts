/**
 * Whether it takes more than reading a command line to know what it does: it runs the output of other commands, writes
 * to files, or hides a part of itself.
 */
export function shellIsUnverifiable(command: string | undefined): boolean {
  if (!command) return true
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
      index += 1
      // A line that goes on in the next one: the shell reads both as if nothing stood between them.
      if (next !== '\n') isWordStart = false
      continue
    }
    if (char === '`' || (char === '$' && next === '(')) return true
    if (quote === '"') {
      if (char === quote) quote = undefined
      continue
    }
    if (char === '<' || char === '>' || (char === '$' && next === "'") || (char === '#' && isWordStart)) return true
    if (char === '"' || char === "'") quote = char
    isWordStart = /[\s;&|()]/.test(char)
  }
  return quote !== undefined
}
