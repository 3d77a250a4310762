/** A rectangle of cells. All numbers count from 0, and both ends belong to it. */
export interface CellRange {
  top: number
  left: number
  bottom: number
  right: number
}

/** What a formula reads. */
export interface FormulaSources {
  ranges: (CellRange & { sheet: string })[]
  /** It may read other cells as well, such as by a name. */
  isUnclear: boolean
}

const MAX_ROW = 1_048_575
const MAX_COLUMN = 16_383

const cell = String.raw`\$?[A-Z]{1,3}\$?\d{1,7}`
const reference = String.raw`${cell}(?::${cell})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+`
const token = new RegExp(
  [
    String.raw`(?<text>"(?:[^"]|"")*")`,
    String.raw`(?<sheet>'(?:[^']|'')+'|[\p{L}\d_.]+)!(?=[$A-Z\d])`,
    String.raw`(?<![\p{L}\d_.$])(?<reference>${reference})(?![\p{L}\d_.(])`,
    String.raw`(?<name>[\p{L}_\\][\p{L}\d_.]*\(?|[[#@])`,
  ].join('|'),
  'giu',
)

/** The column's letters: 0 is A, 26 is AA. */
export function nameColumn(column: number): string {
  const letter = String.fromCharCode(65 + (column % 26))
  return column < 26 ? letter : nameColumn(Math.floor(column / 26) - 1) + letter
}

export function readColumn(letters: string): number {
  return Array.from(letters.toUpperCase()).reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1
}

/** Reads an address such as "B7" or "A1:C9". */
export function readRange(text: string): CellRange {
  const [from = '', to = from] = text.replaceAll('$', '').split(':')
  const a = readCorner(from, 0, 0)
  const b = readCorner(to, MAX_ROW, MAX_COLUMN)
  return {
    top: Math.min(a.row, b.row),
    left: Math.min(a.column, b.column),
    bottom: Math.max(a.row, b.row),
    right: Math.max(a.column, b.column),
  }
}

/** Whole rows and columns name only one of the two. */
function readCorner(text: string, row: number, column: number) {
  const [, letters, digits] = /^([a-z]*)(\d*)$/i.exec(text) ?? []
  return { row: digits ? Number(digits) - 1 : row, column: letters ? readColumn(letters) : column }
}

export function isInRange({ top, left, bottom, right }: CellRange, row: number, column: number): boolean {
  return row >= top && row <= bottom && column >= left && column <= right
}

/** Finds the cells that a formula of a sheet depends on. */
export function findSources(formula: string, ownSheet: string): FormulaSources {
  const ranges: FormulaSources['ranges'] = []
  let isUnclear = false
  let sheet = ownSheet
  for (const { groups = {} } of formula.matchAll(token)) {
    if (groups.sheet) {
      sheet = groups.sheet.replace(/^'(.*)'$/, '$1').replaceAll("''", "'")
      // The same cells of several sheets, or of another file.
      if (/[:[]/.test(sheet)) isUnclear = true
      continue
    }
    if (groups.reference) ranges.push({ ...readRange(groups.reference), sheet })
    if (groups.name && !/^(?:true|false)$|^(?!indirect|offset).+\($/i.test(groups.name)) isUnclear = true
    sheet = ownSheet
  }
  return { ranges, isUnclear }
}

/** Writes a formula as it stands in another cell into which it was filled. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  const shiftCorner = (_: string, fixedColumn: string, letters: string, fixedRow: string, digits: string) => {
    const column = letters && !fixedColumn ? nameColumn(readColumn(letters) + columns) : letters
    const row = digits && !fixedRow ? String(Number(digits) + rows) : digits
    return fixedColumn + column + fixedRow + row
  }
  return formula.replace(token, (found, ...rest) => {
    const { reference: place } = rest.at(-1) as { reference?: string }
    if (place === undefined) return found
    return place
      .split(':')
      .map((corner) =>
        /^\$?\d+$/.test(corner)
          ? corner.replace(/^()()(\$?)(\d+)$/, shiftCorner)
          : corner.replace(/^(\$?)([A-Z]+)(\$?)(\d*)$/i, shiftCorner),
      )
      .join(':')
  })
}
