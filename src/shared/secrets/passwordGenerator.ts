/** What a new secret has to look like. Whoever leaves a rule out gets the usual one. */
export interface SecretPolicy {
  /** Which characters it is drawn from. */
  kind?: 'password' | 'hex' | 'base64url'
  /** From 8 to 256; 24 if not given. */
  length?: number
  /** At least so many of each class: one of each in a password, unless it has no symbols. */
  minLower?: number
  minUpper?: number
  minDigits?: number
  minSymbols?: number
  /** The symbols of a password. None with an empty text. */
  symbols?: string
  /** Characters that never appear. */
  exclude?: string
  /** Leaves out what people confuse when they read it. */
  avoidAmbiguous?: boolean
  startWithLetter?: boolean
  /** How often a character may follow itself, the first time included: from 1 to 8. */
  maxRepeat?: number
}

/** How many characters of each class a secret has. Nobody can tell the secret from it. */
export interface SecretDescription {
  length: number
  lower: number
  upper: number
  digits: number
  /** All others, blanks and accented letters included. */
  symbols: number
}

/** Symbols that hardly any website refuses. */
export const DEFAULT_PASSWORD_SYMBOLS = '!@#$%^&*-_=+?'

const AMBIGUOUS = 'il1LIo0O|'
const LOWER = 'abcdefghijklmnopqrstuvwxyz'
const UPPER = LOWER.toUpperCase()
const DIGITS = '0123456789'
const ALPHABETS = { hex: `${DIGITS}abcdef`, base64url: `${UPPER}${LOWER}${DIGITS}-_` }

/** The classes by the names that refusals call them. */
const CLASSES = {
  lowercase: isLower,
  uppercase: isUpper,
  digits: isDigit,
  symbols: (character: string) => !isLetter(character) && !isDigit(character),
}
type ClassName = keyof typeof CLASSES

const LARGEST_MINIMUM = 64
const SPACE_OF_32_BITS = 2 ** 32
const REPAIRS_PER_CHARACTER = 20
const MOST_DRAWS = 20

/** Draws a new secret. Fails with the rule that cannot be kept. */
export function generateSecret(policy: SecretPolicy = {}): string {
  const { length = 24, startWithLetter = false, maxRepeat = 2 } = policy
  requireWithin('length', length, 8, 256)
  requireWithin('maxRepeat', maxRepeat, 1, 8)
  const alphabet = buildAlphabet(policy)
  const minimums = resolveMinimums(policy, alphabet)
  const required = minimums.flatMap(({ characters, minimum }) => Array.from({ length: minimum }, () => characters))
  if (required.length > length) {
    throw new Error(`The minimums add up to ${required.length}, which is more than the length ${length}.`)
  }
  const letters = alphabet.filter(isLetter)
  if (startWithLetter && letters.length === 0) throw new Error('No letter is left to start with.')
  if (startWithLetter && !required.some((characters) => characters.every(isLetter))) {
    if (required.length === length) throw new Error('The minimums leave no room for a letter to start with.')
    required.push(letters)
  }

  for (let draw = 0; draw < MOST_DRAWS; draw++) {
    const characters = Array.from({ length }, (_, index) => pick(required[index] ?? alphabet))
    shuffle(characters)
    if (startWithLetter) bringLetterToFront(characters)
    if (repairRuns(characters, maxRepeat, startWithLetter)) return characters.join('')
  }
  throw new Error(`Too few characters are left for maxRepeat ${maxRepeat}.`)
}

export function describeSecret(value: string): SecretDescription {
  const characters = Array.from(value)
  const count = (name: ClassName) => characters.filter(CLASSES[name]).length
  return {
    length: characters.length,
    lower: count('lowercase'),
    upper: count('uppercase'),
    digits: count('digits'),
    symbols: count('symbols'),
  }
}

function buildAlphabet({ kind = 'password', symbols, exclude = '', avoidAmbiguous }: SecretPolicy): string[] {
  const chosen = symbols ?? DEFAULT_PASSWORD_SYMBOLS
  if (/[\p{L}\p{N}]/u.test(chosen)) throw new Error('The symbols must hold no letters or digits.')
  const all = kind === 'password' ? LOWER + UPPER + DIGITS + chosen : ALPHABETS[kind]
  const excluded = new Set(exclude + (avoidAmbiguous ? AMBIGUOUS : ''))
  const alphabet = [...new Set(all)].filter((character) => !excluded.has(character))
  if (alphabet.length === 0) throw new Error('The alphabet is empty: every character is excluded.')
  return alphabet
}

function resolveMinimums(policy: SecretPolicy, alphabet: readonly string[]) {
  const given: Record<ClassName, number | undefined> = {
    lowercase: policy.minLower,
    uppercase: policy.minUpper,
    digits: policy.minDigits,
    symbols: policy.minSymbols,
  }
  const names = Object.keys(CLASSES) as ClassName[]
  return names.map((name) => {
    const characters = alphabet.filter(CLASSES[name])
    const isUsual = (policy.kind ?? 'password') === 'password' && characters.length > 0
    const minimum = given[name] ?? (isUsual ? 1 : 0)
    requireWithin(`minimum of ${name}`, minimum, 0, LARGEST_MINIMUM)
    if (minimum > 0 && characters.length === 0) throw new Error(`No ${name} are left, but ${minimum} are required.`)
    return { characters, minimum }
  })
}

function requireWithin(name: string, value: number, min: number, max: number): void {
  if (Number.isInteger(value) && value >= min && value <= max) return
  throw new Error(`The ${name} must be a whole number from ${min} to ${max}.`)
}

/** From 0 up to `max`, which it never is. Each is equally likely, unlike with the remainder of just any random number. */
export function randomInteger(max: number): number {
  if (!Number.isInteger(max) || max < 1 || max > SPACE_OF_32_BITS) {
    throw new Error('Random range must be an integer between 1 and 2^32.')
  }
  if (max === 1) return 0
  const limit = SPACE_OF_32_BITS - (SPACE_OF_32_BITS % max)
  for (;;) {
    const [word] = crypto.getRandomValues(new Uint32Array(1))
    if (word! < limit) return word! % max
  }
}

function pick(characters: readonly string[]): string {
  return characters[randomInteger(characters.length)]!
}

function shuffle(characters: string[]): void {
  for (let last = characters.length - 1; last > 0; last--) swap(characters, last, randomInteger(last + 1))
}

function bringLetterToFront(characters: string[]): void {
  const letters = [...characters.keys()].filter((index) => isLetter(characters[index]!))
  swap(characters, 0, letters[randomInteger(letters.length)]!)
}

/**
 * Breaks up the runs of one character that are too long, and answers whether that has worked. It only swaps, so the minimums
 * stay met.
 */
function repairRuns(characters: string[], max: number, startWithLetter: boolean): boolean {
  let attempts = characters.length * REPAIRS_PER_CHARACTER
  let excess = measureRuns(characters, max).excess
  while (excess > 0) {
    const { culprit } = measureRuns(characters, max)
    const before = excess
    while (excess === before) {
      if (attempts-- === 0) return false
      const other = randomInteger(characters.length)
      if (characters[other] === characters[culprit]) continue
      swap(characters, culprit, other)
      const swapped = measureRuns(characters, max).excess
      if (swapped < excess && (!startWithLetter || isLetter(characters[0]!))) excess = swapped
      else swap(characters, culprit, other)
    }
  }
  return true
}

/** How many characters too long all runs are together, and where the first that is too long stands. */
function measureRuns(characters: readonly string[], max: number): { excess: number; culprit: number } {
  let run = 1
  let excess = 0
  let culprit = -1
  for (let index = 1; index < characters.length; index++) {
    run = characters[index] === characters[index - 1] ? run + 1 : 1
    if (run <= max) continue
    excess++
    if (culprit === -1) culprit = index
  }
  return { excess, culprit }
}

function swap(characters: string[], one: number, other: number): void {
  const kept = characters[one]!
  characters[one] = characters[other]!
  characters[other] = kept
}

function isLower(character: string): boolean {
  return character >= 'a' && character <= 'z' && character.length === 1
}

function isUpper(character: string): boolean {
  return character >= 'A' && character <= 'Z' && character.length === 1
}

function isDigit(character: string): boolean {
  return character >= '0' && character <= '9' && character.length === 1
}

function isLetter(character: string): boolean {
  return isLower(character) || isUpper(character)
}
