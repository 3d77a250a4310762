/** A text stays one, also behind "=". */
type Cell = string | number | boolean | null | { formula: string; result?: string | number | boolean | undefined }

export interface NewSheet {
  name: string
  /** The first row, which stays in sight. */
  headers: readonly string[]
  rows: readonly (readonly Cell[])[]
  /** In characters, one for each header. */
  columnWidths?: readonly number[] | undefined
}

export async function createWorkbook(title: string, sheets: readonly NewSheet[]): Promise<Uint8Array> {
  const { default: excel } = await import('exceljs')
  const workbook = new excel.Workbook()
  workbook.creator = 'LoomDesk'
  workbook.title = title
  workbook.calcProperties.fullCalcOnLoad = true
  for (const { name, headers, rows, columnWidths } of sheets) {
    const sheet = workbook.addWorksheet(name, { views: [{ state: 'frozen', ySplit: 1 }] })
    const style = { alignment: { vertical: 'top', wrapText: true } } as const
    sheet.columns = headers.map((_, index) => ({ width: columnWidths?.[index] ?? 24, style }))
    const head = sheet.addRow(headers)
    for (let column = 1; column <= headers.length; column++) {
      const cell = head.getCell(column)
      cell.font = { bold: true, color: { argb: 'FFFFFFFF' } }
      cell.fill = { type: 'pattern', pattern: 'solid', fgColor: { argb: 'FF245A81' } }
    }
    for (const row of rows) sheet.addRow(row)
    sheet.autoFilter = { from: { row: 1, column: 1 }, to: { row: 1, column: headers.length } }
  }
  return new Uint8Array(await workbook.xlsx.writeBuffer())
}
