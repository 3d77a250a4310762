/*
 * Turns a title and a list of blocks into the paragraphs and tables of a Word file with a single
 * section. The library is loaded on the first call and handed on to the helpers, because the
 * import at the top brings in only its types. Blocks are written in order, and two things carry
 * over from one to the next: a pending page break and the number of ordered lists so far.
 */
import type * as Library from 'docx'

/**
 * Heading levels run from 1 to 5. A page break has no content of its own and acts on the block
 * after it.
 */
export type TextBlock =
  | { type: 'heading'; level: number; text: string }
  | { type: 'paragraph'; text: string; bold?: boolean | undefined; italic?: boolean | undefined }
  | { type: 'list'; ordered?: boolean | undefined; items: readonly string[] }
  | { type: 'table'; headers: readonly string[]; rows: readonly (readonly string[])[] }
  | { type: 'pageBreak' }

type Docx = typeof Library
type Table = Extract<TextBlock, { type: 'table' }>

/**
 * Ties the paragraphs of ordered lists to the numbering set up in the document, so both must use
 * the same name.
 */
const ORDERED = 'ordered'
const COLOR = '245A81'
/** The width between the margins of an A4 page, in twentieths of a point. */
const TEXT_WIDTH = 9_600
/**
 * An A4 page is 11,906 wide, which leaves 1,153 on either side. The top and bottom use the same
 * margin.
 */
const MARGIN = (11_906 - TEXT_WIDTH) / 2

export async function createWord(title: string, blocks: readonly TextBlock[]): Promise<Uint8Array> {
  const docx = await import('docx')
  const numbers = {
    level: 0,
    format: docx.LevelFormat.DECIMAL,
    text: '%1.',
    alignment: docx.AlignmentType.START,
    style: { paragraph: { indent: { left: 720, hanging: 360 } } },
  }
  const margin = { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN }
  const document = new docx.Document({
    creator: 'LoomDesk',
    title,
    styles: { default: STYLES },
    numbering: { config: [{ reference: ORDERED, levels: [numbers] }] },
    sections: [{ properties: { page: { margin } }, children: writeBody(docx, title, blocks) }],
  })
  return new Uint8Array(await docx.Packer.toArrayBuffer(document))
}

/**
 * Has to stand above STYLES, which calls it while the module loads. A heading stays on the page of
 * the paragraph that follows it.
 */
const heading = (size: number) => ({
  run: { size, bold: true, color: COLOR },
  paragraph: { spacing: { before: 240, after: 120 }, keepNext: true },
})
/** Sizes are in half points. */
const STYLES = {
  document: { run: { font: 'Arial', size: 22 }, paragraph: { spacing: { after: 120, line: 300 } } },
  title: { run: { size: 40, bold: true, color: COLOR }, paragraph: { spacing: { after: 240 } } },
  heading1: heading(32),
  heading2: heading(28),
  heading3: heading(24),
  heading4: heading(22),
  heading5: heading(22),
}

function writeBody(docx: Docx, title: string, blocks: readonly TextBlock[]): Library.FileChild[] {
  const { HeadingLevel, Paragraph } = docx
  const { HEADING_1, HEADING_2, HEADING_3, HEADING_4, HEADING_5 } = HeadingLevel
  const levels = [HEADING_1, HEADING_2, HEADING_3, HEADING_4, HEADING_5]
  const body: Library.FileChild[] = [new Paragraph({ heading: HeadingLevel.TITLE, children: writeText(docx, title) })]
  let pageBreakBefore = false
  let orderedLists = 0
  for (const block of blocks) {
    if (block.type === 'heading') {
      const children = writeText(docx, block.text)
      // Levels count from 1 and the array from 0. A level outside 1 to 5 finds undefined, and the
      // paragraph gets no heading level.
      body.push(new Paragraph({ heading: levels[block.level - 1], children, pageBreakBefore }))
    } else if (block.type === 'paragraph') {
      const { text, bold, italic: italics } = block
      body.push(new Paragraph({ children: writeText(docx, text, { bold, italics }), pageBreakBefore }))
    } else if (block.type === 'list') {
      // Each ordered list gets an instance of its own, which counts from 1.
      if (block.ordered) orderedLists++
      // Items of one list share an instance and count on. A bullet list needs none.
      const marks = block.ordered
        ? { numbering: { reference: ORDERED, level: 0, instance: orderedLists } }
        : { bullet: { level: 0 } }
      for (const item of block.items) {
        body.push(new Paragraph({ ...marks, children: writeText(docx, item), pageBreakBefore }))
        // Only the first item starts the new page.
        pageBreakBefore = false
      }
    } else if (block.type === 'table') {
      // A table has no such property, so a paragraph of hardly any height starts the page for it.
      if (pageBreakBefore) body.push(new Paragraph({ pageBreakBefore, spacing: { after: 0, line: 20 } }))
      // Without a paragraph between them, two tables are one.
      body.push(writeTable(docx, block), new Paragraph({ spacing: { after: 0 } }))
    }
    // A break lasts for one block: several in a row count as one, and one at the end has no
    // effect.
    pageBreakBefore = block.type === 'pageBreak'
  }
  return body
}

function writeText(docx: Docx, text: string, look: { bold?: boolean | undefined; italics?: boolean | undefined } = {}) {
  const lines = text.split(/\r\n|\r|\n/)
  // The break comes before the text of its run, so the first line has none. An empty text still
  // gives one empty run.
  return lines.map((line, index) => new docx.TextRun({ text: line, ...look, break: index > 0 ? 1 : 0 }))
}

function writeTable(docx: Docx, { headers, rows }: Table) {
  // Rounded down, so the columns are never wider than the table: seven headers get 1,371 each,
  // 9,597 together.
  const width = { size: Math.floor(TEXT_WIDTH / headers.length), type: docx.WidthType.DXA }
  const writeRow = (texts: readonly string[], isHead: boolean) => {
    const children = texts.map((text) => {
      const paragraph = new docx.Paragraph({
        children: writeText(docx, text, { bold: isHead }),
        spacing: { after: 0 },
      })
      // For other rows this is false, which spreads to nothing.
      const shading = isHead && { shading: { type: docx.ShadingType.CLEAR, color: 'auto', fill: 'E8F0F7' } }
      return new docx.TableCell({ width, children: [paragraph], ...shading })
    })
    // The heading row is repeated on each page that the table reaches, and a row is not split
    // between pages.
    return new docx.TableRow({ tableHeader: isHead, cantSplit: true, children })
  }
  const line = { style: docx.BorderStyle.SINGLE, size: 6, color: 'CBD5E1' }
  // With the fixed layout, the column widths hold whatever the cells contain.
  return new docx.Table({
    width: { size: TEXT_WIDTH, type: docx.WidthType.DXA },
    columnWidths: headers.map(() => width.size),
    layout: docx.TableLayoutType.FIXED,
    margins: { top: 60, bottom: 60, left: 100, right: 100 },
    borders: { top: line, bottom: line, left: line, right: line, insideHorizontal: line, insideVertical: line },
    rows: [writeRow(headers, true), ...rows.map((texts) => writeRow(texts, false))],
  })
}
