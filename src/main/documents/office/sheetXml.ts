import { localizedError } from '@loomdesk/ipc'
import type { CellValue } from '@loomdesk/ipc/areas/documents'
import { type CellStyles, toSerialDate } from './cellStyles.ts'
import { type CellRange, isInRange, nameColumn, readColumn, readRange, shiftFormula } from './formulas.ts'
import { escapeCellText, escapeXml, readAttribute, setAttribute, unescapeXml } from './xml.ts'

/** All numbers count from 0. */
export interface CellChange {
  row: number
  column: number
  value: CellValue
}

export interface FormulaCell {
  row: number
  column: number
  formula: string
  hasResult: boolean
}

interface Row {
  index: number
  /** Where it stands in the file. */
  start: number
  end: number
  /** The new text in place of what stands there, once it has changed. */
  text?: string
}

interface Cell {
  column: number
  /** The opening tag, as if it had content. */
  tag: string
  content: string
}

interface DateRules {
  styles: CellStyles
  /** The workbook counts its days from 1904. */
  is1904: boolean
}

/** How far from a cell its neighbours tell what a date looks like. */
const NEIGHBOURS = 100

/**
 * One sheet of a workbook, of which single cells change. All the rest stays as another program has written it, and is not even
 * read as text: sheets can be very long.
 */
export class SheetXml {
  /** The prefix of the element names, such as "x:". */
  readonly #prefix: string
  readonly #bytes: Buffer
  /** What comes before the rows, and after them. */
  #head: string
  readonly #tail: Buffer
  #rows: Row[]
  isChanged = false

  constructor(bytes: Buffer) {
    this.#bytes = bytes
    const [, prefix = ''] = /<((?:\w+:)?)worksheet\b/.exec(bytes.toString('latin1', 0, 4096)) ?? []
    this.#prefix = prefix
    const name = `${prefix}sheetData`
    const begin = bytes.indexOf('>', bytes.indexOf(`<${name}`)) + 1
    const isEmpty = bytes[begin - 2] === SLASH
    const end = isEmpty ? begin : bytes.indexOf(`</${name}>`, begin)
    if (begin === 0 || end === -1) throw new Error('The sheet has no cells that could be read.')
    const head = bytes.toString('utf8', 0, begin)
    this.#head = isEmpty ? head.replace(/\s*\/>$/, '>') : head
    this.#tail = isEmpty ? Buffer.concat([Buffer.from(`</${name}>`), bytes.subarray(end)]) : bytes.subarray(end)
    this.#rows = this.#findRows(begin, end)
  }

  /** The sheet as it stands in the file, in pieces. */
  toBytes(): Uint8Array[] {
    return [Buffer.from(this.#head), ...this.#joinRows(this.#rows), this.#tail]
  }

  /** How many rows there are, up to the last with something in it. */
  countUsedRows(): number {
    const content = new RegExp(String.raw`<${this.#prefix}(?:v|f|is)\b`)
    const last = this.#rows.findLast((row) => content.test(this.#readRow(row)))
    return last ? last.index + 1 : 0
  }

  /** Leaves out all rows but the first, up to a number of cells, for those who read slowly. Answers how many cells these have. */
  keepFirst(maxRows: number, maxCells: number): number {
    let cells = 0
    const beyond = this.#rows.findIndex((row) => {
      if (row.index >= maxRows || cells >= maxCells) return true
      cells += this.#readRow(row).split(`<${this.#prefix}c `).length - 1
      return false
    })
    if (beyond !== -1) this.#rows = this.#rows.slice(0, beyond)
    return cells
  }

  listFormulas(): FormulaCell[] {
    const masters = new Map<string, FormulaCell>()
    const formulas: FormulaCell[] = []
    const hasResult = new RegExp(String.raw`<${this.#prefix}v>[^<]`)
    this.#eachFormula((row, { column, tag: cellTag, content }) => {
      const { tag, text } = this.#readFormula(content)!
      const group = readAttribute(tag, 'si')
      const master = group === undefined ? undefined : masters.get(group)
      const formula = text || !master ? text : shiftFormula(master.formula, row - master.row, column - master.column)
      const found = {
        row,
        column,
        formula,
        hasResult: hasResult.test(content) || readAttribute(cellTag, 't') === 'str',
      }
      if (group !== undefined && text) masters.set(group, found)
      formulas.push(found)
    })
    return formulas
  }

  /** Takes away what formulas had as their results, so that every program works them out anew. */
  dropResults(cells: readonly { row: number; column: number }[]): void {
    const dropped = Map.groupBy(cells, ({ row }) => row)
    const value = new RegExp(String.raw`<${this.#prefix}v\b[^>]*(?:/>|>[^<]*</${this.#prefix}v>)`)
    this.#rewriteRows([...dropped.keys()], (row, found) =>
      found.map((cell) =>
        dropped.get(row)!.some(({ column }) => column === cell.column)
          ? { ...cell, tag: setAttribute(cell.tag, 't', undefined), content: cell.content.replace(value, '') }
          : cell,
      ),
    )
  }

  change(changes: readonly CellChange[], dates: DateRules): void {
    this.#refuseArrays(changes)
    const byRow = Map.groupBy(changes, ({ row }) => row)
    this.#releaseFilledDown(byRow)
    const dateStyles = new Map(
      changes
        .filter(({ value }) => typeof value === 'string' && toSerialDate(value, dates.is1904) !== undefined)
        .map((change) => [change, this.#findDateStyle(change, dates.styles)]),
    )
    this.#rewriteRows([...byRow.keys()], (row, cells) => {
      const written = new Map(cells.map((cell) => [cell.column, cell]))
      for (const change of byRow.get(row)!) {
        const { column, value } = change
        const style = dateStyles.get(change) ?? readAttribute(written.get(column)?.tag ?? '', 's')
        if (value === null && style === undefined) written.delete(column)
        else written.set(column, this.#writeCell(change, style, dateStyles.get(change) !== undefined && dates))
      }
      return [...written.values()].toSorted((a, b) => a.column - b.column)
    })
    this.#widenDimension(changes)
  }

  #writeCell({ row, column, value }: CellChange, style: string | undefined, dates: DateRules | false): Cell {
    const name = (element: string) => this.#prefix + element
    const element = (tag: string, content: string) => `<${name(tag)}>${content}</${name(tag)}>`
    const [type, content] = ((): [string | undefined, string] => {
      if (value === null) return [undefined, '']
      if (typeof value === 'number') return [undefined, element('v', String(value))]
      if (typeof value === 'boolean') return ['b', element('v', String(Number(value)))]
      if (dates) return [undefined, element('v', String(toSerialDate(value, dates.is1904)))]
      if (/^=./s.test(value)) return [undefined, element('f', escapeXml(value.slice(1)))]
      return ['inlineStr', element('is', `<${name('t')} xml:space="preserve">${escapeCellText(value)}</${name('t')}>`)]
    })()
    const attributes = { r: nameColumn(column) + String(row + 1), s: style, t: type }
    const tag = Object.entries(attributes).reduce((text, [key, one]) => setAttribute(text, key, one), `<${name('c')}>`)
    return { column, tag, content }
  }

  /** Finds the style of a date, which is that of the other dates around it, unless the cell is one for texts. */
  #findDateStyle({ row, column }: CellChange, styles: CellStyles): string | undefined {
    const readStyle = (at: number) => {
      const cell = this.#readCells(this.#rows[at]!).find((one) => one.column === column)
      const isNumber = cell && /<(?:\w+:)?v\b/.test(cell.content) && (readAttribute(cell.tag, 't') ?? 'n') === 'n'
      return cell && { style: readAttribute(cell.tag, 's'), isNumber }
    }
    const next = this.#rows.findIndex(({ index }) => index >= row)
    const place = next === -1 ? this.#rows.length : next
    const own = this.#rows[place]?.index === row ? readStyle(place) : undefined
    if (own?.style !== undefined && styles.isText(own.style)) return undefined
    if (own?.style !== undefined && styles.isDate(own.style)) return own.style
    const above = Array.from({ length: Math.min(NEIGHBOURS, place) }, (_, steps) => place - 1 - steps)
    const below = Array.from({ length: NEIGHBOURS }, (_, steps) => place + 1 + steps).filter(
      (at) => at < this.#rows.length,
    )
    for (const at of [...above, ...below]) {
      const { style, isNumber = false } = readStyle(at) ?? {}
      if (isNumber) return style !== undefined && styles.isDate(style) ? style : undefined
    }
    return undefined
  }

  /** Fails for a part of an array, which only programs that know all formulas may change. */
  #refuseArrays(changes: readonly CellChange[]): void {
    const pattern = new RegExp(String.raw`<${this.#prefix}f\b[^>]*\st="(?:array|dataTable)"[^>]*>`, 'g')
    for (const row of this.#listRowsWith('t="array"', 't="dataTable"')) {
      for (const [tag] of this.#readRow(row).matchAll(pattern)) {
        const range: CellRange = readRange(readAttribute(tag, 'ref') ?? '')
        const isWhole = range.top === range.bottom && range.left === range.right
        const touched = isWhole ? undefined : changes.find((cell) => isInRange(range, cell.row, cell.column))
        if (!touched) continue
        const address = nameColumn(touched.column) + String(touched.row + 1)
        const message = `Cell ${address} is part of an array formula, which only changes as a whole.`
        throw localizedError(message, 'documentFailures.office.arrayFormula', { cell: address })
      }
    }
  }

  /** The first cell of a formula that was filled down holds it for all others. Before it changes, each gets its own. */
  #releaseFilledDown(changed: ReadonlyMap<number, readonly CellChange[]>): void {
    const groups = new Set<string>()
    for (const row of this.#rows.filter(({ index }) => changed.has(index))) {
      for (const { column, content } of this.#readCells(row)) {
        const { tag = '', text = '' } = this.#readFormula(content) ?? {}
        const group = readAttribute(tag, 'si')
        const isChanged = changed.get(row.index)!.some((change) => change.column === column)
        if (group !== undefined && text && isChanged) groups.add(group)
      }
    }
    if (groups.size === 0) return
    const formulas = Map.groupBy(this.listFormulas(), ({ row }) => row)
    this.#rewriteRows([...formulas.keys()], (row, cells) =>
      cells.map((cell) => {
        const found = this.#readFormula(cell.content)
        if (!found || !groups.has(readAttribute(found.tag, 'si') ?? '')) return cell
        const { formula } = formulas.get(row)!.find(({ column }) => column === cell.column)!
        const own = `<${this.#prefix}f>${escapeXml(formula)}</${this.#prefix}f>`
        return { ...cell, content: cell.content.replace(found.whole, () => own) }
      }),
    )
  }

  #readFormula(content: string) {
    const pattern = new RegExp(String.raw`(<${this.#prefix}f\b[^>]*?)(?:/>|>([^<]*)</${this.#prefix}f>)`)
    const [whole, tag, text = ''] = pattern.exec(content) ?? []
    return whole === undefined || tag === undefined ? undefined : { whole, tag: `${tag}>`, text: unescapeXml(text) }
  }

  #eachFormula(visit: (row: number, cell: Cell) => void): void {
    const wanted = new RegExp(String.raw`<${this.#prefix}f\b`)
    for (const row of this.#listRowsWith(`<${this.#prefix}f`)) {
      for (const cell of this.#readCells(row)) if (wanted.test(cell.content)) visit(row.index, cell)
    }
  }

  /** Most rows of large sheets hold nothing but numbers. */
  #listRowsWith(...texts: readonly string[]): Row[] {
    return texts.flatMap((text) => {
      let next = -1
      return this.#rows.filter((row) => {
        if (row.text !== undefined) return row.text.includes(text)
        if (next < row.start) next = this.#bytes.indexOf(text, row.start)
        if (next === -1) next = Infinity
        return next < row.end
      })
    })
  }

  #readRow(row: Row): string {
    return row.text ?? this.#bytes.toString('utf8', row.start, row.end)
  }

  #readCells(row: Row): Cell[] {
    const pattern = new RegExp(String.raw`(<${this.#prefix}c\b[^>]*?)(?:/>|>([^]*?)</${this.#prefix}c>)`, 'g')
    let next = 0
    return Array.from(this.#readRow(row).matchAll(pattern), ([, tag = '', content = '']) => {
      // A cell that does not say where it is follows the one before.
      const address = readAttribute(`${tag} `, 'r')
      const column = address === undefined ? next : readColumn(address.replace(/\d+$/, ''))
      next = column + 1
      return { column, tag: `${tag}>`, content }
    })
  }

  /** Rewrites the cells of rows. Those that do not exist are added. */
  #rewriteRows(indexes: readonly number[], rewrite: (row: number, cells: Cell[]) => Cell[]): void {
    if (indexes.length === 0) return
    this.isChanged = true
    const rows: Row[] = []
    let at = 0
    for (const index of indexes.toSorted((a, b) => a - b)) {
      while (at < this.#rows.length && this.#rows[at]!.index < index) rows.push(this.#rows[at++]!)
      const found = this.#rows[at]?.index === index ? this.#rows[at++] : undefined
      const cells = rewrite(index, found ? this.#readCells(found) : [])
      const content = cells.map((cell) => `${cell.tag}${cell.content}</${this.#prefix}c>`).join('')
      rows.push({ index, start: 0, end: 0, text: `${this.#openRow(index, found)}${content}</${this.#prefix}row>` })
    }
    this.#rows = [...rows, ...this.#rows.slice(at)]
  }

  #openRow(row: number, found: Row | undefined): string {
    const [tag = `<${this.#prefix}row>`] = (found && /^<[^>]*>/.exec(this.#readRow(found))) ?? []
    // Which columns a row spans is a hint that may be left out, and must not be wrong.
    return setAttribute(setAttribute(tag.replace(/\s*\/>$/, '>'), 'spans', undefined), 'r', String(row + 1))
  }

  #findRows(begin: number, end: number): Row[] {
    const rows: Row[] = []
    const [open, close] = [`<${this.#prefix}row`, `</${this.#prefix}row>`]
    for (let start = this.#bytes.indexOf(open, begin); start !== -1 && start < end;) {
      const inner = this.#bytes.indexOf('>', start) + 1
      const isEmpty = this.#bytes[inner - 2] === SLASH
      const after = isEmpty ? inner : this.#bytes.indexOf(close, inner) + close.length
      const number = readAttribute(this.#bytes.toString('latin1', start, inner), 'r')
      const index = number === undefined ? (rows.at(-1)?.index ?? -1) + 1 : Number(number) - 1
      rows.push({ index, start, end: after })
      start = this.#bytes.indexOf(open, after)
    }
    return rows
  }

  /** Joins the rows. Those that have not changed and follow each other are one piece. */
  #joinRows(rows: readonly Row[]): Buffer[] {
    const pieces: Buffer[] = []
    let from = 0
    let to = 0
    const keep = () => void pieces.push(this.#bytes.subarray(from, to))
    for (const { start, end, text } of rows) {
      if (text === undefined && start === to) to = end
      else {
        keep()
        if (text !== undefined) pieces.push(Buffer.from(text))
        ;[from, to] = text === undefined ? [start, end] : [to, to]
      }
    }
    keep()
    return pieces
  }

  #widenDimension(changes: readonly CellChange[]): void {
    this.#head = this.#head.replace(new RegExp(String.raw`<${this.#prefix}dimension\b[^>]*>`), (tag) => {
      const all = readRange(readAttribute(tag, 'ref') ?? 'A1')
      for (const { row, column } of changes) {
        all.top = Math.min(all.top, row)
        all.left = Math.min(all.left, column)
        all.bottom = Math.max(all.bottom, row)
        all.right = Math.max(all.right, column)
      }
      return setAttribute(tag, 'ref', `${nameColumn(all.left)}${all.top + 1}:${nameColumn(all.right)}${all.bottom + 1}`)
    })
  }
}

const SLASH = 47
