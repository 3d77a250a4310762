/*
 * Checks the form of a formula without computing it: `tokenize` cuts the text into tokens, and
 * nested readers walk over them until the end or an error. The readers share `position` and
 * `depth`, and each leaves `position` at the first token it did not take. Operators have no
 * precedence here, since the result is not needed.
 */
import { readRange } from '../documents/index.ts'

/** How many arguments each function takes. No other one may stand in a delivered spreadsheet. */
const FUNCTIONS: ReadonlyMap<string, readonly [least: number, most: number]> = new Map([
  ['SUM', [1, 255]],
  ['AVERAGE', [1, 255]],
  ['MIN', [1, 255]],
  ['MAX', [1, 255]],
  ['COUNT', [1, 255]],
  ['COUNTA', [1, 255]],
  ['IF', [2, 3]],
  ['ROUND', [2, 2]],
  ['ABS', [1, 1]],
])

/** The longest formula that spreadsheet programs take. */
const MAX_LENGTH = 8_192
const MAX_DEPTH = 64
/**
 * These are counts, while `readRange` gives indexes from zero: XFD is 16,383 and passes, XFE is
 * 16,384 and does not.
 */
const MAX_COLUMNS = 16_384
const MAX_ROWS = 1_048_576

/**
 * Sticky, so each match starts where the last one ended and nothing is skipped. A cell may not be
 * followed by a word character or "(", which keeps it from being cut out of a longer name.
 */
const TOKEN =
  /\s*(?:(?<text>"(?:[^"]|"")*")|(?<number>(?:\d+(?:\.\d*)?|\.\d+)(?:E[+-]?\d+)?)|(?<sheet>(?:'(?:[^']|'')+'|[\p{L}_][\p{L}\d_.]*)!)?(?<cell>\$?[A-Z]{1,3}\$?[1-9]\d*)(?![\w(])|(?<name>[A-Z]+)|(?<sign><=|>=|<>|[-+*/^&=<>%(),:]))/iuy

type Token = Partial<Record<'cell' | 'name' | 'number' | 'sheet' | 'sign' | 'text', string>>

/** Fails unless a formula is well formed, calls only known functions and names only sheets that are there. */
export function validateOfficeFormula(formula: string, sheetNames: readonly string[] = []): void {
  if (formula.length > MAX_LENGTH) throw new Error(`A formula has at most ${MAX_LENGTH} characters.`)
  const tokens = tokenize(formula)
  let position = 0
  let depth = 0
  const peek = () => tokens[position]?.sign
  const refuse = (): never => {
    const token = tokens[position]
    const found = token ? `"${Object.values(token).find(Boolean)}"` : 'the end'
    throw new Error(`Invalid formula ${JSON.stringify(formula)}: unexpected ${found}.`)
  }
  const skip = (sign: string) => {
    if (peek() !== sign) refuse()
    position++
  }

  function readExpression(): void {
    // Parentheses and function arguments each add a level. The limit ends deep nesting with a
    // clear error before the call stack runs out.
    if (++depth > MAX_DEPTH) throw new Error(`Invalid formula: more than ${MAX_DEPTH} levels.`)
    for (;;) {
      readOperand()
      if (!/^(?:[-+*/^&=<>]|<=|>=|<>)$/.test(peek() ?? '')) break
      position++
    }
    depth--
  }

  function readOperand(): void {
    while (peek() === '-' || peek() === '+') position++
    const token = tokens[position] ?? refuse()
    position++
    if (token.cell !== undefined) readRange(token)
    else if (token.name !== undefined) readName(token.name)
    else if (token.sign === '(') {
      readExpression()
      skip(')')
    } else if (token.sign !== undefined) {
      // Steps back so that the error quotes this sign and not the token after it.
      position--
      refuse()
    }
    while (peek() === '%') position++
  }

  function readRange(first: Token): void {
    requireCell(first, sheetNames)
    if (peek() !== ':') return
    position++
    const last = tokens[position] ?? refuse()
    // Only the first cell of a range may name a sheet: `A!B1:B3` passes, `A!B1:A!B3` does not.
    if (last.cell === undefined || last.sheet !== undefined) refuse()
    requireCell(last, sheetNames)
    position++
  }

  function readName(name: string): void {
    const called = name.toUpperCase()
    if (peek() !== '(') {
      if (called === 'TRUE' || called === 'FALSE') return
      position--
      refuse()
    }
    const [least, most] = FUNCTIONS.get(called) ?? []
    if (least === undefined || most === undefined) {
      throw new Error(`Unsupported function ${called}. Formulas may use ${[...FUNCTIONS.keys()].join(', ')}.`)
    }
    let count = 0
    do {
      // Steps over "(" in the first round and over a comma in later ones. As an expression must
      // follow, `SUM()` fails at ")".
      position++
      readExpression()
      count++
    } while (peek() === ',')
    skip(')')
    if (count < least || count > most) throw new Error(`${called} does not take ${count} arguments.`)
  }

  readExpression()
  if (position < tokens.length) refuse()
}

function tokenize(formula: string): Token[] {
  const tokens: Token[] = []
  // A token takes only the blanks before it, so trailing ones would match nothing.
  const text = formula.trimEnd()
  TOKEN.lastIndex = 0
  while (TOKEN.lastIndex < text.length) {
    // Kept for the message, because a failed match sets `lastIndex` back to 0.
    const start = TOKEN.lastIndex
    const match = TOKEN.exec(text)
    if (!match) throw new Error(`Invalid formula ${JSON.stringify(formula)} at character ${start + 1}.`)
    tokens.push(match.groups!)
  }
  return tokens
}

function requireCell({ cell = '', sheet }: Token, sheetNames: readonly string[]): void {
  const { left: column, top: row } = readRange(cell)
  if (column >= MAX_COLUMNS || row >= MAX_ROWS) throw new Error(`There is no cell ${cell}.`)
  if (sheet === undefined) return
  // Drops the "!", then the outer quotes, then halves the doubled ones: `'Año ''26'!` becomes `Año
  // '26`.
  const name = sheet.slice(0, -1).replaceAll(/^'|'$/g, '').replaceAll("''", "'")
  if (!sheetNames.some((known) => known.toLowerCase() === name.toLowerCase()))
    throw new Error(`There is no sheet ${name}.`)
}
