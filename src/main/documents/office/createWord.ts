import type { Paragraph, Table, TextRun } from 'docx'

export type TextBlock =
  | { type: 'heading'; level: number; text: string }
  | { type: 'paragraph'; text: string; bold?: boolean | undefined; italic?: boolean | undefined }
  | { type: 'list'; ordered?: boolean | undefined; items: readonly string[] }
  | { type: 'table'; headers: readonly string[]; rows: readonly (readonly string[])[] }
  | { type: 'pageBreak' }

const ORDERED = 'ordered'
const COLOR = '245A81'
/** Between the margins of an A4 page, in twentieths of a point. */
const TEXT_WIDTH = 9_600
const MARGIN = (11_906 - TEXT_WIDTH) / 2

export async function createWord(title: string, blocks: readonly TextBlock[]): Promise<Uint8Array> {
  const docx = await import('docx')
  const { AlignmentType, BorderStyle, HeadingLevel, LevelFormat, ShadingType, TableLayoutType, WidthType } = docx
  const levels = [
    HeadingLevel.HEADING_1,
    HeadingLevel.HEADING_2,
    HeadingLevel.HEADING_3,
    HeadingLevel.HEADING_4,
    HeadingLevel.HEADING_5,
  ]
  const write = (text: string, look: { bold?: boolean | undefined; italics?: boolean | undefined } = {}): TextRun[] =>
    text.split(/\r\n|\r|\n/).map((line, index) => new docx.TextRun({ text: line, ...look, break: index > 0 ? 1 : 0 }))
  const cell = (text: string, isHead: boolean, width: number) =>
    new docx.TableCell({
      width: { size: width, type: WidthType.DXA },
      children: [new docx.Paragraph({ children: write(text, { bold: isHead }), spacing: { after: 0 } })],
      ...(isHead && { shading: { type: ShadingType.CLEAR, color: 'auto', fill: 'E8F0F7' } }),
    })
  const row = (texts: readonly string[], isHead: boolean) => {
    const width = Math.floor(TEXT_WIDTH / texts.length)
    const children = texts.map((text) => cell(text, isHead, width))
    return new docx.TableRow({ tableHeader: isHead, cantSplit: true, children })
  }

  const children: (Paragraph | Table)[] = [new docx.Paragraph({ heading: HeadingLevel.TITLE, children: write(title) })]
  let pageBreakBefore = false
  let orderedLists = 0
  for (const block of blocks) {
    switch (block.type) {
      case 'heading':
        children.push(
          new docx.Paragraph({ heading: levels[block.level - 1], children: write(block.text), pageBreakBefore }),
        )
        break
      case 'paragraph': {
        const { text, bold, italic: italics } = block
        children.push(new docx.Paragraph({ children: write(text, { bold, italics }), pageBreakBefore }))
        break
      }
      case 'list': {
        if (block.ordered) orderedLists++
        const marks = block.ordered
          ? { numbering: { reference: ORDERED, level: 0, instance: orderedLists } }
          : { bullet: { level: 0 } }
        for (const [index, item] of block.items.entries()) {
          const isFirst = pageBreakBefore && index === 0
          children.push(new docx.Paragraph({ ...marks, children: write(item), pageBreakBefore: isFirst }))
        }
        break
      }
      case 'table': {
        const { headers, rows } = block
        if (pageBreakBefore) children.push(new docx.Paragraph({ pageBreakBefore, spacing: { after: 0, line: 20 } }))
        const border = { style: BorderStyle.SINGLE, size: 6, color: 'CBD5E1' }
        children.push(
          new docx.Table({
            width: { size: TEXT_WIDTH, type: WidthType.DXA },
            columnWidths: headers.map(() => Math.floor(TEXT_WIDTH / headers.length)),
            layout: TableLayoutType.FIXED,
            margins: { top: 60, bottom: 60, left: 100, right: 100 },
            borders: {
              top: border,
              bottom: border,
              left: border,
              right: border,
              insideHorizontal: border,
              insideVertical: border,
            },
            rows: [row(headers, true), ...rows.map((texts) => row(texts, false))],
          }),
          // Without a paragraph between them, two tables are one.
          new docx.Paragraph({ spacing: { after: 0 } }),
        )
        break
      }
      case 'pageBreak':
        break
    }
    pageBreakBefore = block.type === 'pageBreak'
  }

  const heading = (size: number) => ({
    run: { size, bold: true, color: COLOR },
    paragraph: { spacing: { before: 240, after: 120 }, keepNext: true },
  })
  const document = new docx.Document({
    creator: 'LoomDesk',
    title,
    styles: {
      default: {
        document: { run: { font: 'Arial', size: 22 }, paragraph: { spacing: { after: 120, line: 300 } } },
        title: { run: { size: 40, bold: true, color: COLOR }, paragraph: { spacing: { after: 240 } } },
        heading1: heading(32),
        heading2: heading(28),
        heading3: heading(24),
        heading4: heading(22),
        heading5: heading(22),
      },
    },
    numbering: {
      config: [
        {
          reference: ORDERED,
          levels: [
            {
              level: 0,
              format: LevelFormat.DECIMAL,
              text: '%1.',
              alignment: AlignmentType.START,
              style: { paragraph: { indent: { left: 720, hanging: 360 } } },
            },
          ],
        },
      ],
    },
    sections: [
      { properties: { page: { margin: { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN } } }, children },
    ],
  })
  return new Uint8Array(await docx.Packer.toArrayBuffer(document))
}
