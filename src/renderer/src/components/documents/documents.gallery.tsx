/*
 * Feeds the document panels and the rules card with made-up data, so that they can be looked at
 * without a main process. The components send their usual requests, and the answers at the end
 * pick a result by folder or path, including two that fail.
 */
import type { CellValue, DocumentEntry } from '@loomdesk/ipc/areas/documents'
import type { Gallery } from '../../gallery/gallery.ts'
import { DocumentPanel } from './DocumentPanel.tsx'
import { DocumentRulesCard } from './DocumentRulesCard.tsx'
import { LibraryPanel } from './LibraryPanel.tsx'

const library = { folderPath: '/work/shop' }

const notes = `---
version: 1
---
# Opening hours

The shop opens **at seven** from Monday to Saturday. The [suppliers](suppliers.xlsx) come before that.

:::callout title="Holidays"
On 6 January the shop stays closed.
:::

:::metrics
- value: 42
  label: Loaves on a usual day
- value: 870
  label: Litres of milk in January
:::

See also the [old plan](../plan.md).
`

/**
 * Three rows stand before the 60 days, so the days fill rows 4 to 63 and the total is row 64. The
 * fixed totals fit the generated cells: bread is 60 × 40 + 352 = 2752, milk is 60 × 12.5 + 120 =
 * 870. Changing the length or a formula means changing these too.
 */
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

const word = `<h1>Offer</h1><p>Forty loaves a day, delivered <b>before seven</b>.</p><p><a href="#terms">Terms</a></p><h2 id="terms">Terms</h2><p>Paid each month.</p>`

const file = (path: string, mime: string): DocumentEntry => ({
  name: path.slice(path.lastIndexOf('/') + 1),
  path,
  kind: 'file',
  mime,
  bytes: 2000,
  modifiedAt: '2027-01-02T09:00:00.000Z',
})
/**
 * The kind must come after the spread, which would otherwise leave it as "file".
 */
const folder = (path: string, children: DocumentEntry[]): DocumentEntry => ({
  ...file(path, ''),
  kind: 'folder',
  children,
})

/**
 * LibraryTree keeps handed-over files only while the expiry read from their path lies ahead. The
 * name therefore takes the present time; a fixed one would in the end make this folder vanish from
 * the list.
 */
const batch = `.loom-temporary/${Date.now()}-00000000-0000-4000-8000-000000000000`

/**
 * Folders carry their children, so the tree fills itself from one answer without asking for each
 * folder. The first entry is nested two deep because gatherTemporary lifts the files out of the
 * inner folders.
 */
const entries: DocumentEntry[] = [
  folder('.loom-temporary', [folder(batch, [file(`${batch}/summary.pdf`, 'application/pdf')])]),
  folder('reports', [file('reports/january.md', 'text/markdown')]),
  file('hours.md', 'text/markdown'),
  file('offer.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'),
  file('sales.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'),
  file('shop window in the first week of the year, seen from the street.png', 'image/png'),
]

const panel = (path: string) => (
  <div className="h-100 max-w-170 border border-border">
    <DocumentPanel library={library} path={path} onOpen={() => {}} onBack={() => {}} />
  </div>
)

const list = (folderPath: string) => (
  <div className="h-60 max-w-90 border border-border">
    <LibraryPanel library={{ folderPath }} />
  </div>
)

export default {
  title: 'Documents',
  examples: {
    'All documents': list('/work/shop'),
    'No documents': list('/work/empty'),
    'Not readable': list('/work/gone'),
    'A text': panel('hours.md'),
    'A spreadsheet': panel('sales.xlsx'),
    'A word-processing file': panel('offer.docx'),
    'A damaged one': panel('damaged.xlsx'),
    Rules: <DocumentRulesCard />,
  },
  answers: {
    'documents:list'({ folderPath }) {
      // The error reaches LibraryTree.reload, which keeps its text as state; an empty array is a
      // library that was read and holds nothing.
      if (folderPath === '/work/gone') throw new Error('The folder cannot be read: permission denied.')
      return folderPath === '/work/shop' ? entries : []
    },
    'documents:read': ({ path }) => ({
      path,
      mime: 'text/markdown',
      bytes: notes.length,
      content: notes,
      truncated: false,
      binary: !path.endsWith('.md'),
      encoding: { name: 'utf-8', bom: false },
      digest: '1',
    }),
    'documents:readWord': { html: word, conversionErrors: [] },
    'documents:readSpreadsheet'({ path }) {
      if (path === 'damaged.xlsx') throw new Error('The file is no spreadsheet, or a damaged one.')
      // The keys are cell addresses counted from 1 with the heading rows included, so they point
      // at the last row of the sales.
      const totals = { B64: 'SUM(B4:B63)', C64: 'SUM(C4:C63)' }
      return {
        digest: '1',
        sheets: [
          { name: '2027', rows: sales, rowCount: sales.length, columnCount: 5, formulas: totals },
          { name: 'Suppliers', rows: [['Name'], ['Baker']], rowCount: 2, columnCount: 1, formulas: {} },
        ],
      }
    },
  },
} satisfies Gallery
