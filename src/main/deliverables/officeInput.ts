/*
 * Describes as schemas the content from which a Word, PDF, Excel or PowerPoint file is made, and
 * checks what the schemas leave open. They settle the shape of the input and the bounds of single
 * fields; validateOfficeContent then takes the parsed value and compares fields with each other,
 * such as rows with headers and sheets with sheets. It returns nothing and throws at the first
 * problem, so a caller must run it after parsing and before making the file.
 */
import { z } from 'zod'
import { SHEET_LIMITS } from '../../shared/documents/sheetLimits.ts'
import { validateOfficeFormula } from './officeFormula.ts'

const MAX_INPUT_BYTES = 2_000_000
const MAX_CELLS = 50_000

const text = z.string().min(1)
const title = text.max(150).describe('Also names the file.')
const temporary = z.boolean().optional().describe('True for a file that goes after one day.')

const Block = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('heading'), level: z.int().min(1).max(5), text }),
  z.strictObject({
    type: z.literal('paragraph'),
    text: z.string(),
    bold: z.boolean().optional(),
    italic: z.boolean().optional(),
  }),
  z.strictObject({ type: z.literal('list'), ordered: z.boolean().optional(), items: z.array(z.string()).min(1) }),
  z.strictObject({
    type: z.literal('table'),
    headers: z.array(z.string()).min(1).max(60),
    rows: z.array(z.array(z.string())),
  }),
  z.strictObject({ type: z.literal('pageBreak') }),
])
const blocks = z.array(Block).min(1)

const value = z.union([z.string().max(SHEET_LIMITS.characters), z.number(), z.boolean()])
const Formula = z.strictObject({
  formula: text.describe('Without "=". Only SUM, AVERAGE, MIN, MAX, COUNT, COUNTA, IF, ROUND and ABS.'),
  result: value.optional().describe('Leave it out, unless you are sure of it: it stays in sight.'),
})
/**
 * The second pattern refuses "History" in any case, but lets "History 2" through, since the whole
 * name has to match. Rows may hold null for an empty cell. Whether rows and widths fit the headers
 * is left to validateSheets.
 */
const Sheet = z.strictObject({
  name: text
    .max(31)
    .regex(/^[^[\]:*?/\\]+$/, 'A sheet name has none of the characters []:*?/\\')
    .regex(/^(?!history$)/i, 'Excel keeps the name "History" for itself'),
  headers: z.array(z.string().max(SHEET_LIMITS.characters)).min(1).max(1_000),
  rows: z
    .array(z.array(z.union([value, z.null(), Formula])))
    .describe('The headers are row 1. A text is never a formula.'),
  columnWidths: z.array(z.number().positive().max(255)).optional().describe('In characters, one for each header.'),
})

const Slide = z.strictObject({
  title: text,
  body: z.string().optional(),
  bullets: z.array(z.string()).optional(),
  notes: z.string().optional().describe('For the speaker.'),
})

export const OfficeFileInput = z.discriminatedUnion('format', [
  z.strictObject({ format: z.literal('docx'), title, temporary, blocks }),
  z.strictObject({ format: z.literal('pdf'), title, temporary, blocks }),
  z.strictObject({ format: z.literal('xlsx'), title, temporary, sheets: z.array(Sheet).min(1).max(100) }),
  z.strictObject({ format: z.literal('pptx'), title, temporary, slides: z.array(Slide).min(1).max(300) }),
])
export type OfficeFileInput = z.output<typeof OfficeFileInput>

/** Fails for what would give a file that programs cannot open, or that takes too long to make. */
export function validateOfficeContent(input: OfficeFileInput): void {
  const json = JSON.stringify(input, (_, part: unknown) => {
    if (typeof part === 'string' && FORBIDDEN.test(part)) {
      throw new Error('Artifact text contains an unsupported XML character.')
    }
    return part
  })
  // Counts UTF-8 bytes of the JSON, so keys, quotes and escapes add to the text, and "é" counts as
  // two.
  if (Buffer.byteLength(json) > MAX_INPUT_BYTES) throw new Error('Artifact input exceeds the 2 MB limit.')
  if ('blocks' in input) {
    for (const block of input.blocks) {
      if (block.type !== 'table' || block.rows.every((row) => row.length === block.headers.length)) continue
      throw new Error('Every document table row must match its headers.')
    }
  }
  if (input.format === 'xlsx') validateSheets(input.sheets)
}

/** All but the characters that XML 1.0 knows. */
const FORBIDDEN = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/u

function validateSheets(sheets: readonly z.output<typeof Sheet>[]): void {
  // Gathered before the loop, so that a formula in the first sheet is checked with the names of
  // later sheets at hand.
  const names = sheets.map(({ name }) => name)
  const seen = new Set<string>()
  let cells = 0
  for (const { name, headers, rows, columnWidths } of sheets) {
    // Names are compared in lower case, so "Sales" and "sales" clash. An apostrophe is refused at
    // either end only: "Bob's" passes.
    if (seen.has(name.toLowerCase()) || /^'|'$/.test(name)) throw new Error(`Invalid or duplicate sheet name: ${name}`)
    seen.add(name.toLowerCase())
    if (columnWidths && columnWidths.length !== headers.length) {
      throw new Error(`Column widths must match headers in sheet ${name}.`)
    }
    // Adds up over all sheets and counts the header row: 10 headers with 4,999 rows make 50,000
    // cells and pass, one row more makes 50,010 and fails. The sum relies on the header width,
    // which the next check confirms for each row.
    cells += (rows.length + 1) * headers.length
    if (cells > MAX_CELLS) throw new Error(`Workbook exceeds the ${MAX_CELLS}-cell limit.`)
    if (rows.some((row) => row.length !== headers.length)) {
      throw new Error(`Row width does not match headers in sheet ${name}.`)
    }
    for (const cell of rows.flat()) {
      // Null is an object to typeof as well, hence the second test. What remains is a formula.
      if (typeof cell === 'object' && cell !== null) validateOfficeFormula(cell.formula, names)
    }
  }
}
