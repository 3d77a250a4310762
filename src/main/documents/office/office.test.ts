/*
 * Packs small office files by hand, sends them through `office` and checks both what is read back
 * and which parts of the package changed. The sales workbook serves two tests and is packed anew
 * for each, so neither sees the changes of the other. Further tests cover files that must be
 * refused, Word files, and the formula helpers, which are called directly without the worker
 * thread.
 */
import { CFB, utils, write } from '@e965/xlsx'
import { TextReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js/index-native.js'
import { expect, test } from 'vitest'
import { findSources, shiftFormula } from './formulas.ts'
import { office } from './index.ts'
import { OfficePackage } from './officePackage.ts'

/** Makes an office file of its parts. */
async function pack(parts: Readonly<Record<string, string>>): Promise<Uint8Array> {
  // The keys are paths within the package, added in the order given. Closing the archive yields
  // its bytes.
  const archive = new ZipWriter(new Uint8ArrayWriter())
  for (const [name, text] of Object.entries(parts)) await archive.add(name, new TextReader(text))
  return archive.close()
}

/**
 * Ids count from 0, as r0, r1 and so on. The sales workbook names its sheet by r0, so the
 * worksheet has to come first in its relations.
 */
const relations = (...targets: [type: string, target: string][]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${targets
    .map(
      ([type, target], at) =>
        `<Relationship Id="r${at}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${type}" Target="${target}"/>`,
    )
    .join('')}</Relationships>`
const main = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"'

/** A title, an empty row, dates, a formula that was filled down, a total, a chart and a table of its own. */
const sales = () =>
  pack({
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml"/><Override PartName="/xl/styles.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.styles+xml"/><Override PartName="/xl/calcChain.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.calcChain+xml"/></Types>`,
    '_rels/.rels': relations(['officeDocument', 'xl/workbook.xml']),
    'xl/workbook.xml': `<workbook ${main} xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheets><sheet name="Año" sheetId="1" r:id="r0"/></sheets><definedNames><definedName name="x">Año!$A$1</definedName></definedNames></workbook>`,
    'xl/_rels/workbook.xml.rels': relations(
      ['worksheet', 'worksheets/sheet1.xml'],
      ['styles', 'styles.xml'],
      ['calcChain', 'calcChain.xml'],
    ),
    'xl/styles.xml': `<styleSheet ${main}><numFmts><numFmt numFmtId="164" formatCode="dd/mm/yyyy"/></numFmts><cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="49"/></cellXfs></styleSheet>`,
    'xl/calcChain.xml': '<calcChain/>',
    'xl/charts/chart1.xml': '<chart>as it was</chart>',
    'xl/worksheets/_rels/sheet1.xml.rels': relations(['table', '../tables/table1.xml']),
    'xl/tables/table1.xml': `<table ${main} ref="A3:C5"><tableColumns><tableColumn id="1" name="Día"/><tableColumn id="2" name="Uds"/><tableColumn id="3" name="Doble"/></tableColumns></table>`,
    'xl/worksheets/sheet1.xml': `<worksheet ${main}><dimension ref="A1:C6"/><sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>Ventas</t></is></c></row><row r="3" spans="1:3"><c r="A3" t="inlineStr"><is><t>Día</t></is></c><c r="B3" t="inlineStr"><is><t>Uds</t></is></c><c r="C3" t="inlineStr"><is><t>Doble</t></is></c></row><row r="4"><c r="A4" s="1"><v>46027</v></c><c r="B4"><v>1</v></c><c r="C4"><f t="shared" ref="C4:C5" si="0">B4*2</f><v>2</v></c></row><row r="5"><c r="A5" s="1"><v>46028</v></c><c r="B5"><v>2</v></c><c r="C5"><f t="shared" si="0"/><v>4</v></c></row><row r="6"><c r="A6" s="2"/><c r="C6"><f>SUM(C4:C5)</f><v>6</v></c></row></sheetData><pageMargins left="1"/></worksheet>`,
  })

test('a changed cell and a new row leave all else in a workbook as it was', async () => {
  const file = await sales()
  // The sheet is found although its name is in lower case. Rows and columns count from 0, so row 3
  // and column 1 are B4. The appended row lands below the last one, as row 7.
  const changed = await office.changeWorkbook(file, [
    {
      name: 'año',
      cells: [{ row: 3, column: 1, value: 10 }],
      appendRows: [['2026-02-01', 3, '=B7*2', ' <a> ', '012']],
    },
  ])
  const { sheets, isChangeable } = await office.readWorkbook(changed)
  expect(isChangeable).toBe(true)
  // C4 reads the changed B4, and C6 sums C4, so both have lost their results and show formulas. C5
  // reads only B5 and keeps its 4. Row 2, which the file leaves out, is an empty list. The
  // appended date comes back as a date, while 012 remains a text with its zero.
  expect(sheets).toEqual([
    {
      name: 'Año',
      rows: [
        ['Ventas'],
        [],
        ['Día', 'Uds', 'Doble'],
        ['2026-01-05T00:00:00.000Z', 10, '=B4*2'],
        ['2026-01-06T00:00:00.000Z', 2, 4],
        [null, null, '=SUM(C4:C5)'],
        ['2026-02-01T00:00:00.000Z', 3, '=B7*2', ' <a> ', '012'],
      ],
      rowCount: 7,
      columnCount: 5,
      formulas: { C4: 'B4*2', C5: 'B5*2', C6: 'SUM(C4:C5)', C7: 'B7*2' },
    },
  ])
  const parts = (await OfficePackage.open(changed))!
  // The chain lists the cells with formulas in their order of calculation, which the new row makes
  // out of date. The part and its content type have to go together.
  expect(parts.has('xl/calcChain.xml')).toBe(false)
  expect(await parts.readText('[Content_Types].xml')).not.toContain('calcChain')
  // Asks programs to calculate everything on opening, which fills in the dropped results. The
  // format fixes the order of elements, so this one has to follow the defined names.
  expect(await parts.readText('xl/workbook.xml')).toContain('</definedNames><calcPr fullCalcOnLoad="1"/></workbook>')
  // Parts that the change does not concern come through letter for letter.
  expect(await parts.readText('xl/charts/chart1.xml')).toBe('<chart>as it was</chart>')
  expect(await parts.readText('xl/worksheets/sheet1.xml')).toContain('<pageMargins left="1"/>')
})

test('a formula that was filled down survives its first cell, and a table its heading', async () => {
  // The first entry names no sheet and goes to the first one. It overwrites C4, which holds the
  // formula shared with C5, then the table heading B3, and A6, whose style is the text format.
  // There is no sheet "Notas" yet, so it is created.
  const changed = await office.changeWorkbook(await sales(), [
    {
      cells: [
        { row: 3, column: 2, value: 7 },
        { row: 2, column: 1, value: 2026 },
        // The cell is one for texts, whatever stands above it.
        { row: 5, column: 0, value: '2026-02-01' },
      ],
    },
    { name: 'Notas', cells: [{ row: 1, column: 1, value: true }] },
  ])
  const { sheets } = await office.readWorkbook(changed)
  // C5 only pointed to the formula in C4. With that gone, it needs the formula written out, moved
  // down by one row.
  expect(sheets[0]!.formulas).toEqual({ C5: 'B5*2', C6: 'SUM(C4:C5)' })
  // The number 2026 comes back as a text, as a table heading must be one. The same date text that
  // became a date in the test above stays a text in A6.
  expect(sheets[0]!.rows.slice(2)).toEqual([
    ['Día', '2026', 'Doble'],
    ['2026-01-05T00:00:00.000Z', 1, 7],
    ['2026-01-06T00:00:00.000Z', 2, 4],
    ['2026-02-01', null, '=SUM(C4:C5)'],
  ])
  expect(sheets[1]).toMatchObject({ name: 'Notas', rows: [[], [null, true]], rowCount: 2 })
  const parts = (await OfficePackage.open(changed))!
  // The table keeps its column names in a part of its own, and these have to match the heading
  // cells.
  expect(await parts.readText('xl/tables/table1.xml')).toContain('<tableColumn id="2" name="2026"/>')
  // C3 is already called "Doble", and case makes no difference between headings.
  const twice = office.changeWorkbook(changed, [{ cells: [{ row: 2, column: 1, value: 'doble' }] }])
  await expect(twice).rejects.toThrow('needs a heading of its own')
})

test('other formats are read, but never turned into a bare workbook', async () => {
  const book = utils.book_new()
  utils.book_append_sheet(book, utils.aoa_to_sheet([['a', 1], []]), 'Old')
  // This is the binary format of .xls files.
  const file = new Uint8Array(write(book, { type: 'array', bookType: 'biff8' }))
  expect(await office.readWorkbook(file)).toMatchObject({ isChangeable: false, sheets: [{ rows: [['a', 1]] }] })
  // Refused even though the list of changes is empty.
  await expect(office.changeWorkbook(file, [])).rejects.toThrow('Only .xlsx files can be changed')
  // Without a file, the changes go into a new workbook.
  const made = await office.changeWorkbook(undefined, [{ name: 'New', cells: [{ row: 0, column: 0, value: 'x' }] }])
  expect((await office.readWorkbook(made)).sheets).toMatchObject([{ name: 'New', rows: [['x']] }])
  // Each value is one past a limit: rows counted from 0 end at 1,048,575, and a cell holds 32,767
  // characters. Both give the same message.
  for (const cell of [
    { row: 1_048_576, value: 'x' },
    { row: 0, value: 'x'.repeat(32_768) },
  ]) {
    const change = office.changeWorkbook(made, [{ cells: [{ column: 0, ...cell }] }])
    await expect(change).rejects.toThrow('at most 1048576 rows')
  }
})

test('a file that cannot be read says why, also in the middle of being written, and one that unpacks to far more than it says is refused', async () => {
  // Equal letters shrink to about a thousandth, so the archive still has well over 1,000 bytes,
  // and cutting it there loses the directory at its end.
  const file = Buffer.from(await pack({ '_rels/.rels': 'x'.repeat(5_000_000) }))
  await expect(office.readWorkbook(file.subarray(0, 1000))).rejects.toThrow('office.damaged')
  // An office file with a password is a compound file with these two streams instead of a ZIP
  // archive. Their presence has to be enough to ask for the password, as there is no real content
  // here.
  const locked = CFB.utils.cfb_new()
  const encryption =
    '\u0004\0\u0004\0@\0\0\0<?xml version="1.0"?><encryption xmlns="x"><keyData saltSize="16"/></encryption>'
  // Latin-1 makes one byte of each character, so the eight ahead of the XML arrive as written.
  CFB.utils.cfb_add(locked, '/EncryptionInfo', Buffer.from(encryption, 'latin1'))
  CFB.utils.cfb_add(locked, '/EncryptedPackage', Buffer.alloc(8))
  const lockedFile = new Uint8Array(CFB.write(locked, { type: 'buffer' }) as Buffer)
  await expect(office.readWorkbook(lockedFile)).rejects.toThrow('office.password')
  // The size in the directory at the end of the file.
  file.writeUInt32LE(10, file.lastIndexOf(Buffer.from('PK\x01\x02', 'latin1')) + 24)
  // The entry now claims 10 bytes but unpacks to five million. Either message will do, as both
  // refuse the file.
  await expect(office.readWorkbook(file)).rejects.toThrow(/larger than|damaged/)
})

/**
 * The text goes in unescaped, so it must not contain markup.
 */
const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`

test('a Word file is read as paragraphs, and shown as a page', async () => {
  const file = await pack({
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': relations(['officeDocument', 'word/document.xml']),
    'word/document.xml': `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${paragraph('One')}${paragraph('')}${paragraph('Two')}</w:body></w:document>`,
  })
  // The empty paragraph is not listed among the paragraphs.
  expect(await office.readWord(file)).toEqual({ text: 'One\n\nTwo', paragraphs: ['One', 'Two'] })
  const { html, conversionErrors } = await office.readWordAsHtml(file, 'a<b')
  // The policy stands ahead of the title, the title is escaped, and the empty paragraph leaves no
  // element between the other two.
  expect(html).toMatch(
    /^<!doctype html>[^]*Content-Security-Policy[^]*<title>a&lt;b<\/title>[^]*<p>One<\/p><p>Two<\/p>/,
  )
  expect(conversionErrors).toEqual([])
  await expect(office.readWord(Buffer.from('text'))).rejects.toThrow('No se pudo leer el documento de Word')
})

// One row down and two columns to the right, A1 becomes C2, while the 2 behind a dollar sign
// stays. In the second formula, "B2" in quotes is a text and LOG10 a function, so neither moves
// although both look like addresses.
test.each([
  ["SUM(A1:B$2)+'My ''own'!C3", 1, 2, "SUM(C2:D$2)+'My ''own'!E4"],
  ['IF(A1="B2",$A:B,LOG10(A1))', 1, 1, 'IF(B2="B2",$A:C,LOG10(B2))'],
])('%s is filled down and to the right', (formula, rows, columns, shifted) => {
  expect(shiftFormula(formula, rows, columns)).toBe(shifted)
})

// A range is its sheet, then top, left, bottom and right from 0, so C3 gives 2 four times. TRUE is
// clear, but a name, a table or INDIRECT can lead to cells whose addresses the formula does not
// show.
test.each([
  [
    "SUM(A1:B2)+'Año 1'!C3*TRUE",
    [
      ['Own', 0, 0, 1, 1],
      ['Año 1', 2, 2, 2, 2],
    ],
    false,
  ],
  ['Año!A1', [['Año', 0, 0, 0, 0]], false],
  ['INDIRECT("A1")', [], true],
  ['total*2', [], true],
  ['Table1[Name]', [], true],
])('%s reads the cells that it names, and perhaps more', (formula, ranges, isUnclear) => {
  // References without a sheet belong to "Own", also when another sheet is named elsewhere in the
  // formula.
  const sources = findSources(formula, 'Own')
  expect(sources.ranges.map((one) => [one.sheet, one.top, one.left, one.bottom, one.right])).toEqual(ranges)
  expect(sources.isUnclear).toBe(isUnclear)
})
