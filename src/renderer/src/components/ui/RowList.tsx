import { type ReactNode, useRef } from 'react'
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso'
import { type RovingRow, useRovingRows } from './useRovingRows.ts'

interface RowListProps<Row extends RovingRow> {
  label: string
  rows: readonly Row[]
  onToggle(key: string): void
  onEdit?(row: Row): void
  /** Draws a line that has the row's key as `data-row`, such as a `SidebarLine`. */
  drawRow(row: Row, isTabStop: boolean): ReactNode
}

/** Any number of lines, through which the arrow keys walk. Only those in sight are in the page. */
export function RowList<Row extends RovingRow>({ label, rows, onToggle, onEdit, drawRow }: RowListProps<Row>) {
  const list = useRef<VirtuosoHandle>(null)
  const { tabStop, onKeyDown, onFocus } = useRovingRows({
    rows,
    list,
    entry: null,
    onToggle,
    ...(onEdit && { onEdit }),
  })
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its lines are what is pressed
    <nav aria-label={label} className="min-h-0 flex-1" onKeyDown={onKeyDown} onFocus={onFocus}>
      <Virtuoso
        ref={list}
        tabIndex={-1}
        data={rows}
        computeItemKey={(_, { key }) => key}
        increaseViewportBy={200}
        initialItemCount={Math.min(rows.length, 30)}
        itemContent={(_, row) => drawRow(row, row.key === tabStop)}
      />
    </nav>
  )
}
