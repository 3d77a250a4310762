/*
 * Creates a Word file, a spreadsheet and a presentation through `office`, so that each call passes
 * through its worker thread. The bytes that come back are opened as a package, and the tests look
 * for pieces of XML in its parts. A part that is written differently can thus fail a test even if
 * the file looks the same when opened.
 */
import { expect, test } from 'vitest'
import { office } from './index.ts'
import { OfficePackage } from './officePackage.ts'

const TITLE = 'Informe año 😀 <b> & "c"'
/**
 * Ends before the quotation mark, so the checks hold whether a part escapes that mark or not.
 */
const ESCAPED = 'Informe año 😀 &lt;b&gt; &amp; '

const unpack = async (bytes: Uint8Array) => (await OfficePackage.open(bytes))!

test('a Word file keeps texts as they are, and each numbered list begins anew', async () => {
  const bytes = await office.createWord(TITLE, [
    { type: 'heading', level: 2, text: 'Heading' },
    { type: 'list', ordered: true, items: ['one', 'two\nmore'] },
    { type: 'table', headers: ['A', 'B'], rows: [['1', '2']] },
    { type: 'list', ordered: true, items: ['one'] },
    { type: 'pageBreak' },
    { type: 'paragraph', text: 'a\nb', bold: true },
  ])
  const file = await unpack(bytes)
  const xml = await file.readText('word/document.xml')
  expect(xml).toContain(ESCAPED)
  expect(xml).toContain('<w:pStyle w:val="Heading2"/>')
  expect(xml).toContain('<w:tblHeader/>')
  // One break comes from the second item and one from the last paragraph. The page break is a
  // property of that paragraph and adds none.
  expect(xml.match(/<w:br\/>/g)).toHaveLength(2)
  expect(xml.match(/<w:pageBreakBefore\/>/g)).toHaveLength(1)
  const [first, second, third] = [...xml.matchAll(/<w:numId w:val="(\d+)"\/>/g)].map(([, id]) => id)
  // Both items of the first list share a number id, and the item after the table has another,
  // which lets its count begin anew.
  expect([second, third === first]).toEqual([first, false])
  const numbering = await file.readText('word/numbering.xml')
  for (const id of [first, third]) {
    expect(numbering).toMatch(new RegExp(`<w:num w:numId="${id}"[^]*?<w:startOverride w:val="1"/>[^]*?</w:num>`))
  }
})

test('a spreadsheet computes formulas, and nothing else', async () => {
  const bytes = await office.createWorkbook(TITLE, [
    {
      name: 'Datos',
      headers: ['A', 'B', 'C', 'D'],
      rows: [
        ['=SUM(A1:A2)', 2.5, { formula: 'SUM(B2:B2)', result: 2.5 }, true],
        ['_x0041_\r\ny', null, { formula: 'B2*2' }, false],
      ],
      columnWidths: [10, 20, 30, 40],
    },
  ])
  const file = await unpack(bytes)
  const sheet = await file.readText('xl/worksheets/sheet1.xml')
  expect(sheet).toContain('<f>SUM(B2:B2)</f><v>2.5</v>')
  expect(sheet).toContain('<f>B2*2</f></c>')
  // The text that begins with an equals sign must not become a third formula.
  expect(sheet.match(/<f>/g)).toHaveLength(2)
  expect(sheet).toContain('state="frozen"')
  expect(sheet).toContain('<autoFilter ref="A1:D1"')
  expect(sheet).toContain('>=SUM(A1:A2)</t>')
  // Excel would show _x0041_ as the letter A, so its first underscore is escaped. Of the Windows
  // line end, only the line feed is left.
  expect(sheet).toContain('>_x005F_x0041_&#10;y</t>')
  expect(await file.readText('xl/workbook.xml')).toContain('fullCalcOnLoad="1"')
})

test('a presentation names only what is in it, and its texts fit', async () => {
  const bytes = await office.createPresentation(TITLE, [
    { title: TITLE, body: 'a\nb', bullets: ['one\nmore', 'two'], notes: 'c\nd' },
    { title: 'Long', body: 'word '.repeat(500) },
  ])
  const file = await unpack(bytes)
  const types = await file.readText('[Content_Types].xml')
  const parts = [...types.matchAll(/PartName="\/([^"]+)"/g)].map(([, part]) => part!)
  expect(parts.filter((part) => !file.has(part))).toEqual([])
  expect(parts).toContain('ppt/theme/theme2.xml')
  expect(await file.readText('ppt/notesMasters/_rels/notesMaster1.xml.rels')).toContain('theme2.xml')
  const slide = await file.readText('ppt/slides/slide1.xml')
  expect(slide).toContain(ESCAPED)
  expect(slide.match(/<a:br\/>/g)).toHaveLength(2)
  expect(slide.match(/<a:buChar/g)).toHaveLength(2)
  expect(await file.readText('ppt/notesSlides/notesSlide1.xml')).toContain('<a:br/>')
  // Takes the last size before the first body text, in hundredths of a point. These 2,500
  // characters fit at 13 points, so "1300" yields 13. Without a match the number is NaN, and the
  // check fails.
  const [, points] = /sz="(\d+)00"(?:(?!sz=)[^])*<a:t>word/.exec(await file.readText('ppt/slides/slide2.xml')) ?? []
  expect(Number(points)).toBeLessThan(20)
  const tooLong = office.createPresentation('A', [{ title: 'Long', body: 'word '.repeat(5_000) }])
  await expect(tooLong).rejects.toThrow('Slide 1 has more text than fits')
})
