/** Where a value stands in the bytes of a JSON text. */
export interface JsonSpan {
  start: number
  end: number
}

const QUOTE = 0x22
const BACKSLASH = 0x5c
const [OPEN_LIST, CLOSE_LIST, OPEN_OBJECT, CLOSE_OBJECT] = [0x5b, 0x5d, 0x7b, 0x7d]
const COMMA = 0x2c

/** Finds the members of an object. The text has to be valid JSON. */
export function findMembers(json: Buffer, object: JsonSpan): Map<string, JsonSpan> {
  const members = new Map<string, JsonSpan>()
  let at = skipBlanks(json, object.start + 1)
  while (json[at] !== CLOSE_OBJECT) {
    const nameEnd = findEnd(json, at)
    const name: string = JSON.parse(json.toString('utf8', at, nameEnd))
    const start = skipBlanks(json, skipBlanks(json, nameEnd) + 1)
    const end = findEnd(json, start)
    members.set(name, { start, end })
    at = skipSeparator(json, end)
  }
  return members
}

/** Finds the items of a list. The text has to be valid JSON. */
export function findItems(json: Buffer, list: JsonSpan): JsonSpan[] {
  const items: JsonSpan[] = []
  let start = skipBlanks(json, list.start + 1)
  while (json[start] !== CLOSE_LIST) {
    const end = findEnd(json, start)
    items.push({ start, end })
    start = skipSeparator(json, end)
  }
  return items
}

export function skipBlanks(json: Buffer, from: number): number {
  let at = from
  while (json[at]! <= 0x20) at += 1
  return at
}

function skipSeparator(json: Buffer, from: number): number {
  const at = skipBlanks(json, from)
  return json[at] === COMMA ? skipBlanks(json, at + 1) : at
}

/** Finds where a value ends. Pictures are one long text each, so texts are not gone through byte by byte. */
function findEnd(json: Buffer, start: number): number {
  if (json[start] === QUOTE) return findTextEnd(json, start)
  let at = start
  let depth = 0
  for (;;) {
    const byte = json[at]
    const isOpening = byte === OPEN_OBJECT || byte === OPEN_LIST
    const isClosing = byte === CLOSE_OBJECT || byte === CLOSE_LIST
    // A number or a word ends where something else begins.
    if (depth === 0 && !isOpening && (isClosing || byte === undefined || byte === COMMA || byte <= 0x20)) return at
    if (isOpening) depth += 1
    if (isClosing) depth -= 1
    at = byte === QUOTE ? findTextEnd(json, at) : at + 1
    if (isClosing && depth === 0) return at
  }
}

function findTextEnd(json: Buffer, start: number): number {
  for (let quote = json.indexOf(QUOTE, start + 1); ; quote = json.indexOf(QUOTE, quote + 1)) {
    let backslashes = 0
    while (json[quote - 1 - backslashes] === BACKSLASH) backslashes += 1
    if (backslashes % 2 === 0) return quote + 1
  }
}
