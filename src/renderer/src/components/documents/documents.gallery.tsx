import type { CellValue } from '@loomdesk/ipc/areas/documents'
import type { Gallery } from '../../gallery/gallery.ts'
import { documentLibrarySource } from './documentSource.ts'
import { SpreadsheetEditor } from './SpreadsheetEditor.tsx'

const library = { folderPath: '/work/shop' }

const sales: CellValue[][] = [
  ['Sales of the corner shop'],
  [],
  ['Day', 'Bread', 'Milk', 'Notes', 'Paid'],
  ...Array.from({ length: 60 }, (_, day): CellValue[] => [
    new Date(Date.UTC(2027, 0, day + 1)).toISOString(),
    40 + ((day * 7) % 13),
    12.5 + (day % 5),
    day % 9 === 4 ? 'The delivery came late, so there was no milk before noon' : null,
    day % 2 === 0,
  ]),
  ['Total', 2752, 870],
]

const frame = 'h-90 max-w-170 border border-border'

export default {
  title: 'Documents',
  examples: {
    'A spreadsheet': (
      <div className={frame}>
        <SpreadsheetEditor source={documentLibrarySource(library, 'sales.xlsx')} />
      </div>
    ),
  },
  answers: {
    'documents:readSpreadsheet': {
      digest: '1',
      sheets: [
        {
          name: '2027',
          rows: sales,
          rowCount: sales.length,
          columnCount: 5,
          formulas: { B64: 'SUM(B4:B63)', C64: 'SUM(C4:C63)' },
        },
        {
          name: 'Suppliers',
          rows: [
            ['Name', 'Telephone'],
            ['Baker', '+34600000012'],
          ],
          rowCount: 2,
          columnCount: 2,
          formulas: {},
        },
      ],
    },
  },
} satisfies Gallery
