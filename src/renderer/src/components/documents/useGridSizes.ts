import type { Sheet } from '@loomdesk/ipc/areas/documents'
import { useVirtualizer } from '@tanstack/react-virtual'
import { type RefObject, useEffect, useMemo, useState } from 'react'
import { isTouch } from '../ui/index.ts'
import type { CellPlace, CellTexts } from './cells.ts'
import { measureColumns, MIN_COLUMN_WIDTH } from './sheetSizes.ts'

interface GridSizesNeeds {
  scroller: RefObject<HTMLElement | null>
  sheet: Sheet
  texts: CellTexts
  rowCount: number
  columnCount: number
  /** The cell that has to come into view when it is another one. */
  inView: CellPlace
}

/** The width of the column with the numbers of the rows, in pixels. */
const HEADER_WIDTH = 52

/** Where the rows and columns in sight stand. */
export function useGridSizes({ scroller, sheet, texts, rowCount, columnCount, inView }: GridSizesNeeds) {
  const [rowHeight] = useState(() => (isTouch() ? 44 : 28))
  const widths = useMemo(() => measureColumns(sheet, texts), [sheet, texts])
  // oxlint-disable-next-line react/incompatible-library -- this is where its answers are used up
  const rows = useVirtualizer({
    getScrollElement: () => scroller.current,
    count: rowCount,
    estimateSize: () => rowHeight,
    overscan: 4,
    paddingStart: rowHeight,
    scrollPaddingStart: rowHeight,
  })
  // oxlint-disable-next-line react/incompatible-library -- the same
  const columns = useVirtualizer({
    horizontal: true,
    getScrollElement: () => scroller.current,
    count: columnCount,
    estimateSize: (column) => widths[column] ?? MIN_COLUMN_WIDTH,
    overscan: 2,
    paddingStart: HEADER_WIDTH,
    scrollPaddingStart: HEADER_WIDTH,
  })
  useEffect(() => columns.measure(), [columns, widths])
  useEffect(() => {
    rows.scrollToIndex(inView.row)
    columns.scrollToIndex(inView.column)
  }, [rows, columns, inView])
  return {
    rowHeight,
    headerWidth: HEADER_WIDTH,
    rows: rows.getVirtualItems(),
    columns: columns.getVirtualItems(),
    width: columns.getTotalSize(),
    height: rows.getTotalSize(),
  }
}
