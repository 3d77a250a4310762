/*
 * Checks which formulas and file contents are accepted, and that each refusal gives its own
 * reason.
 */
import { expect, test } from 'vitest'
import { validateOfficeFormula } from './officeFormula.ts'
import { OfficeFileInput, validateOfficeContent } from './officeInput.ts'

// Covers signs, percent, ranges, nested calls, doubled quotes and a bare `TRUE`.
test.each([
  'SUM(B2:B2)',
  '1-1',
  '1=2',
  'IF(AND_1!$A$1>=.5E3, "it ""is""", -B2%)',
  "ROUND(SUM('Año ''26'!A1:B3, 4) / (2 ^ 3), 2) & TRUE",
])('the formula %s is valid', (formula) => {
  // The sheet is called `and_1` here and `AND_1` in the formula, so names match in either case.
  expect(() => validateOfficeFormula(formula, ['and_1', "Año '26"])).not.toThrow()
})

test.each([
  ['=SUM(A1)', 'unexpected "="'],
  ['SUM(A1', 'unexpected the end'],
  ['SUM()', 'unexpected ")"'],
  ['A1 B1', 'unexpected "B1"'],
  ['WEBSERVICE("http://a")', 'Unsupported function WEBSERVICE'],
  ['ROUND(A1)', 'does not take 1 arguments'],
  ['Other!A1', 'no sheet Other'],
  ['[1]Other!A1', 'at character 1'],
  ['XFE1', 'no cell'],
  ['('.repeat(5_000), '64 levels'],
])('the formula %s is refused: %s', (formula, reason) => {
  // No sheet names are given, so any named sheet is missing.
  expect(() => validateOfficeFormula(formula)).toThrow(reason)
})

/**
 * `more` comes last and can add fields such as column widths.
 */
const sheet = (name: string, rows: unknown[] = [], more = {}) => ({ name, headers: ['A'], rows, ...more })
const xlsx = (...sheets: object[]) => ({ format: 'xlsx', title: 'A', sheets })

// Each "ñ" takes two bytes in UTF-8, so a million of them test a limit in bytes, not characters.
// The two sheets of 25,000 rows reach the cell limit only together.
test.each([
  ['unsupported XML character', xlsx(sheet('A', [['\u0001']]))],
  ['unsupported XML character', { format: 'pptx', title: '\uD800', slides: [{ title: 'A' }] }],
  ['2 MB', { format: 'pdf', title: 'A', blocks: [{ type: 'paragraph', text: 'ñ'.repeat(1_000_000) }] }],
  [
    'match its headers',
    { format: 'docx', title: 'A', blocks: [{ type: 'table', headers: ['A'], rows: [['1', '2']] }] },
  ],
  ['duplicate sheet name: datos', xlsx(sheet('Datos'), sheet('datos'))],
  ["duplicate sheet name: 'Datos", xlsx(sheet("'Datos"))],
  ['Excel keeps the name', xlsx(sheet('history'))],
  ['Column widths', xlsx(sheet('A', [], { columnWidths: [1, 2] }))],
  ['Row width', xlsx(sheet('A', [[1, 2]]))],
  [
    '50000-cell',
    xlsx(
      ...['A', 'B'].map((name) =>
        sheet(
          name,
          Array.from({ length: 25_000 }, () => [null]),
        ),
      ),
    ),
  ],
  ['Unsupported function', xlsx(sheet('A', [[{ formula: 'NOW()' }]]))],
])('a file is not made for %s', (reason, input) => {
  // Parsing runs inside the checked function, so an error of the schema would be compared with the
  // reason as well.
  expect(() => validateOfficeContent(OfficeFileInput.parse(input))).toThrow(reason)
})
