import { nameColumn } from './formulas.ts'
import { OfficePackage } from './officePackage.ts'
import { escapeCellText, escapeXml } from './xml.ts'

/** A text stays one, also behind "=". */
type Cell = string | number | boolean | null | { formula: string; result?: string | number | boolean | undefined }

export interface NewSheet {
  name: string
  /** The first row, which stays in sight. */
  headers: readonly string[]
  rows: readonly (readonly Cell[])[]
  /** The widths in characters, one for each header. */
  columnWidths?: readonly number[] | undefined
}

const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** The styles of cells and headings, by their places among the formats of the workbook. */
const CELL_STYLE = 1
const HEAD_STYLE = 2
const ALIGNMENT = '<alignment vertical="top" wrapText="1"/>'
const STYLES = `<styleSheet xmlns="${MAIN}">
<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><color rgb="FFFFFFFF"/><name val="Calibri"/></font></fonts>
<fills count="3"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill><fill><patternFill patternType="solid"><fgColor rgb="FF245A81"/></patternFill></fill></fills>
<borders count="1"><border/></borders>
<cellStyleXfs count="1"><xf/></cellStyleXfs>
<cellXfs count="3"><xf/><xf applyAlignment="1">${ALIGNMENT}</xf><xf fontId="1" fillId="2" applyFont="1" applyFill="1" applyAlignment="1">${ALIGNMENT}</xf></cellXfs>
</styleSheet>`

export async function createWorkbook(title: string, sheets: readonly NewSheet[]): Promise<Uint8Array> {
  const parts = sheets.map((sheet, index) => ({ ...sheet, id: index + 1, target: `worksheets/sheet${index + 1}.xml` }))
  const file = new OfficePackage()
  const write = (path: string, xml: string) => file.write(path, XML + xml)
  const types = [
    ['xl/workbook.xml', `${CONTENT_TYPE}.sheet.main+xml`],
    ['xl/styles.xml', `${CONTENT_TYPE}.styles+xml`],
    ['docProps/core.xml', 'application/vnd.openxmlformats-package.core-properties+xml'],
    ...parts.map(({ target }) => [`xl/${target}`, `${CONTENT_TYPE}.worksheet+xml`]),
  ].map(([path, type]) => `<Override PartName="/${path}" ContentType="${type}"/>`)
  write(
    '[Content_Types].xml',
    `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>${types.join('')}</Types>`,
  )
  write(
    '_rels/.rels',
    writeRelations([
      [`${RELATIONS}/officeDocument`, 'xl/workbook.xml'],
      [`${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml'],
    ]),
  )
  write(
    'docProps/core.xml',
    `<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>${escapeXml(title)}</dc:title><dc:creator>LoomDesk</dc:creator></cp:coreProperties>`,
  )
  const list = parts.map(({ name, id }) => `<sheet name="${escapeXml(name)}" sheetId="${id}" r:id="rId${id}"/>`)
  // Excel knows a filter by this name, too.
  const filters = parts.map(({ name, headers }, index) => {
    const place = `'${name.replaceAll("'", "''")}'!$A$1:$${nameColumn(headers.length - 1)}$1`
    return `<definedName name="_xlnm._FilterDatabase" localSheetId="${index}" hidden="1">${escapeXml(place)}</definedName>`
  })
  // Programs work out all formulas when they open it.
  write(
    'xl/workbook.xml',
    `<workbook xmlns="${MAIN}" xmlns:r="${RELATIONS}"><bookViews><workbookView/></bookViews><sheets>${list.join('')}</sheets><definedNames>${filters.join('')}</definedNames><calcPr fullCalcOnLoad="1"/></workbook>`,
  )
  write(
    'xl/_rels/workbook.xml.rels',
    writeRelations([
      ...parts.map(({ target }) => [`${RELATIONS}/worksheet`, target] as const),
      [`${RELATIONS}/styles`, 'styles.xml'],
    ]),
  )
  write('xl/styles.xml', STYLES)
  for (const sheet of parts) write(`xl/${sheet.target}`, writeSheet(sheet))
  return file.save()
}

/** Their ids are "rId1" and so on. */
function writeRelations(relations: readonly (readonly [type: string, target: string])[]): string {
  const list = relations.map(([type, target], index) => {
    return `<Relationship Id="rId${index + 1}" Type="${type}" Target="${target}"/>`
  })
  return `<Relationships xmlns="${PACKAGE}/relationships">${list.join('')}</Relationships>`
}

function writeSheet({ headers, rows, columnWidths }: NewSheet): string {
  const columns = headers.map((_, index) => {
    const width = columnWidths?.[index] ?? 24
    return `<col min="${index + 1}" max="${index + 1}" width="${width}" style="${CELL_STYLE}" customWidth="1"/>`
  })
  const written = [headers, ...rows].map((cells, row) => {
    const style = row === 0 ? HEAD_STYLE : CELL_STYLE
    const content = cells.map((cell, column) => writeCell(`${nameColumn(column)}${row + 1}`, style, cell))
    return `<row r="${row + 1}">${content.join('')}</row>`
  })
  return `<worksheet xmlns="${MAIN}">
<sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>
<cols>${columns.join('')}</cols>
<sheetData>${written.join('')}</sheetData>
<autoFilter ref="A1:${nameColumn(headers.length - 1)}1"/>
</worksheet>`
}

function writeCell(address: string, style: number, cell: Cell): string {
  const write = (type: string, content: string) => `<c r="${address}" s="${style}" t="${type}">${content}</c>`
  if (cell === null) return ''
  if (typeof cell === 'string') {
    const text = escapeCellText(cell.replaceAll(/\r\n?/g, '\n'))
    return write('inlineStr', `<is><t xml:space="preserve">${text}</t></is>`)
  }
  const { formula, result } = typeof cell === 'object' ? cell : { formula: undefined, result: cell }
  const source = formula === undefined ? '' : `<f>${escapeXml(formula)}</f>`
  if (result === undefined) return write('n', source)
  if (typeof result === 'string') return write('str', `${source}<v>${escapeCellText(result)}</v>`)
  return write(typeof result === 'boolean' ? 'b' : 'n', `${source}<v>${Number(result)}</v>`)
}
