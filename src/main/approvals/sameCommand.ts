/**
 * Tells which rules name a command, with its options elsewhere or spelled otherwise: `rm -f -R --` is `rm -rf`, and
 * `git -C . push` is `git push`. It goes by what most programs have in common, so it is good for rules that forbid only.
 */
export function recognizeCommand(command: string): (rule: string) => boolean {
  const [program = ''] = command.trim().split(' ', 1)
  return (rule) => {
    // Most rules are about other programs.
    if (program === '' || !rule.startsWith(program)) return false
    const wanted = readArguments(rule, false)
    return (
      wanted.program === program && [false, true].some((hasValues) => covers(wanted, readArguments(command, hasValues)))
    )
  }
}

interface CommandArguments {
  program: string
  options: string[]
  /** The options before the first operand. Later ones may be for another program, as in `node script.js -e`. */
  leadingOptions: string[]
  /** Subcommands, files and everything else. */
  operands: string[]
}

function covers(wanted: CommandArguments, given: CommandArguments): boolean {
  // Its operands are files, in any order.
  const isRemoval = wanted.program === 'rm'
  const options = isRemoval || wanted.operands.length > 0 ? given.options : given.leadingOptions
  return (
    wanted.options.every((option) => options.some((word) => isWord(word, option))) &&
    wanted.operands.every((operand, at) =>
      (isRemoval ? given.operands : given.operands.slice(at, at + 1)).some((word) => isWord(word, operand)),
    )
  )
}

/**
 * Takes a command apart. Whether the word behind an option like "-C" is its value depends on the program, so the caller
 * has to try both.
 */
function readArguments(text: string, hasValues: boolean): CommandArguments {
  const [program = '', ...words] = text.trim().split(/\s+/)
  const read: CommandArguments = { program, options: [], leadingOptions: [], operands: [] }
  for (const [at, word] of words.entries()) {
    if (/^-.|=/.test(word)) {
      const options = readOption(program, word)
      read.options.push(...options)
      if (read.operands.length === 0) read.leadingOptions.push(...options)
    } else if (!(hasValues && /^-[a-z]$/i.test(words[at - 1] ?? ''))) {
      read.operands.push(word.replace(/(?<=.)\/$/, ''))
    }
  }
  return read
}

function readOption(program: string, word: string): string[] {
  if (word === '--') return []
  if (word === '--recursive') return ['-r']
  if (word === '--force') return ['-f']
  if (!/^-[a-z]{1,4}$/i.test(word)) return [word]
  const letters = program === 'rm' ? word.toLowerCase() : word
  return Array.from(letters.slice(1), (letter) => `-${letter}`)
}

/** A rule may end in a star, for every word that begins like its last one. */
function isWord(word: string, wanted: string): boolean {
  return wanted.endsWith('*') ? word.startsWith(wanted.slice(0, -1)) : word === wanted
}
