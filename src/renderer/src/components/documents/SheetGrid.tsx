/* oxlint-disable jsx-a11y/prefer-tag-over-role -- a table takes up room for all of its cells, also for those that are not in the page */
import type { Sheet } from '@loomdesk/ipc/areas/documents'
import { type ClipboardEvent, type KeyboardEvent, type MouseEvent, useEffect, useId, useMemo, useRef } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { cn, isTouch } from '../ui/index.ts'
import { type CellPlace, cellTexts, getColumnLabel, isText, nameCell } from './cells.ts'
import { GridCell } from './GridCell.tsx'
import { boundsOf, SheetCursor } from './sheetCursor.ts'
import { limitOf, measureSheet } from './sheetSizes.ts'
import { useGridSizes } from './useGridSizes.ts'
import type { SheetsState, Workbook } from './workbook.ts'

interface SheetGridProps {
  workbook: Workbook
  sheet: Sheet
  /**
   * Looked up by the name of the sheet first, and then by the name of a cell as nameCell writes
   * it.
   */
  edits: SheetsState['edits']
  isReadOnly: boolean
}

/** So many rows and columns are free behind the last ones. */
const SPARE = 20

/** One sheet of a spreadsheet. Only the cells in sight are in the page. */
export function SheetGrid({ workbook, sheet, edits, isReadOnly }: SheetGridProps) {
  const { t } = useTranslation()
  const id = useId()
  const scroller = useRef<HTMLDivElement>(null)
  // This has to be the same object from render to render, because the cursor below is made anew
  // whenever it differs.
  const texts = cellTexts()
  // The selection and the draft live in the cursor, so another sheet or a change of isReadOnly
  // starts with a new one.
  const cursor = useMemo(
    () => new SheetCursor({ workbook, sheet: sheet.name, texts, isReadOnly }),
    [workbook, sheet.name, texts, isReadOnly],
  )
  // The active cell is from, and to is the opposite corner of the selection. A draft is there only
  // while a cell is being written into.
  const { from, to, inView, draft } = useStore(cursor)
  const own = edits.get(sheet.name)
  const size = useMemo(() => measureSheet(sheet, own), [sheet, own])
  const spare = isReadOnly ? 0 : SPARE
  const limit = limitOf(sheet)
  // The grid grows with the place in view. With 5 used rows and row index 30 in view, it has
  // max(5, 31) + 20 = 51 rows, or 31 when read-only, but never more than the limit of the sheet.
  const rowCount = Math.min(Math.max(size.rows, inView.row + 1) + spare, limit.rows)
  const columnCount = Math.min(Math.max(size.columns, inView.column + 1) + spare, limit.columns)
  const sizes = useGridSizes({ scroller, sheet, texts, rowCount, columnCount, inView })

  useEffect(() => {
    if (workbook.takeFocus()) scroller.current?.focus({ preventScroll: true })
  }, [workbook])

  // Used after a press of the mouse and when a cell is left by key. Without preventScroll the
  // browser could move the sheet.
  const takeFocusBack = () => scroller.current!.focus({ preventScroll: true })
  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    const { key, shiftKey, ctrlKey, metaKey, altKey, currentTarget } = event
    if (altKey) return
    const isCommand = ctrlKey || metaKey
    // Two rows less than fit, as the sticky header covers one of them, and at least one. A height
    // of 600 with rows of 24 gives 25 - 2 = 23.
    const pageRows = Math.max(1, Math.floor(currentTarget.clientHeight / sizes.rowHeight) - 2)
    // The cursor is asked first. Only a key it does not take, and whose name is a single
    // character, begins a draft: "a" does, "F5" does not.
    if (cursor.press({ key, shiftKey, isCommand, pageRows })) event.preventDefault()
    // The letter itself arrives in the field, which has to be there by then.
    else if (!isCommand && key.length === 1) flushSync(() => cursor.type())
  }
  const onMouseDown = (event: MouseEvent<HTMLDivElement>) => {
    const target = event.target as HTMLElement
    const place = findPlace(target)
    // A press within the open field is left to the browser, which sets the caret there.
    if (!place || event.button !== 0 || target.closest('input')) return
    // Otherwise the field of a cell that opens would lose the focus again.
    event.preventDefault()
    // This blurs an open field, whose onBlur calls cursor.enter(). It has to come before the
    // selection moves below.
    takeFocusBack()
    // On a touch screen, a second tap on the active cell opens it. flushSync puts the field into
    // the page within the same event, so that it can take the focus.
    const { row, column } = place
    if (row === undefined) {
      if (column === undefined) cursor.selectAll()
      else cursor.selectColumn(column)
    } else if (column === undefined) cursor.selectRow(row)
    else if (isTouch() && row === from.row && column === from.column) flushSync(() => cursor.open())
    else cursor.select({ row, column }, { extends: event.shiftKey })
  }
  const onMouseMove = ({ target, buttons }: MouseEvent) => {
    // Dragging extends only with the main button alone held down and no draft open. Otherwise both
    // parts are undefined and the next line returns.
    const { row, column } = (buttons === 1 && !draft && findPlace(target as HTMLElement)) || {}
    // Headers have just one of the two and are passed over. Moves within the cell that is already
    // the corner change nothing.
    if (row === undefined || column === undefined || (row === to.row && column === to.column)) return
    cursor.select({ row, column }, { extends: true })
  }
  const onCopy = (event: ClipboardEvent) => {
    event.clipboardData.setData('text/plain', cursor.copy())
    // Without this the browser would put its own selection on the clipboard instead of the text
    // set above.
    event.preventDefault()
  }

  /** The empty cells of a row from one of the shown columns on. */
  const findRoom = (row: number, shown: number) => {
    // The parameter shown counts within the drawn columns and is no column number of the sheet.
    const next = sizes.columns.slice(shown)
    const filled = next.findIndex(({ index: column }) => workbook.valueOf(sheet.name, { row, column }) !== null)
    // Adds up the widths before the first filled cell: with empty cells of 100 and 80 and then a
    // filled one, it is 180. If none is filled, -1 must become undefined, as slice(0, -1) would
    // drop the last column.
    return next.slice(0, filled === -1 ? undefined : filled).reduce((sum, { size: width }) => sum + width, 0)
  }

  // A selection can be dragged up or to the left, so the comparisons below need ordered bounds
  // rather than from and to.
  const { top, left, bottom, right } = boundsOf({ from, to })
  // The grid points to its active cell by this id, so the cells have to get theirs from here too.
  // The prefix keeps several grids in one page apart.
  const nameId = ({ row, column }: CellPlace) => `${id}-${row}-${column}`
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex min-h-control shrink-0 items-center gap-3 border-b border-border px-3 py-1">
        <span className="w-10 shrink-0 text-muted">{nameCell(from)}</span>
        <span className="line-clamp-3 min-w-0 wrap-anywhere whitespace-pre-wrap select-text">
          {draft?.text ?? texts.write(workbook.contentOf(sheet.name, from))}
        </span>
      </div>
      <div
        ref={scroller}
        role="grid"
        tabIndex={0}
        aria-label={sheet.name}
        aria-readonly={isReadOnly}
        aria-multiselectable
        aria-rowcount={rowCount}
        aria-colcount={columnCount}
        aria-activedescendant={nameId(from)}
        onKeyDown={onKeyDown}
        onMouseDown={onMouseDown}
        onMouseMove={onMouseMove}
        onDoubleClick={() => cursor.open()}
        onCopy={onCopy}
        onCut={(event) => {
          // Copying comes first, since clearing empties the cells that it reads.
          onCopy(event)
          cursor.clear()
        }}
        onPaste={({ clipboardData }) => cursor.paste(clipboardData.getData('text/plain'))}
        className="min-h-0 flex-1 overflow-auto outline-none"
      >
        <div style={{ width: sizes.width, height: sizes.height }} className="relative">
          <div role="row" style={{ height: sizes.rowHeight }} className="sticky top-0 z-30">
            <div
              role="columnheader"
              data-place=":"
              style={{ width: sizes.headerWidth }}
              className={cn(headerLook(false), 'sticky left-0 z-10 h-full')}
            >
              <span className="sr-only">{t('documents.allCells')}</span>
            </div>
            {sizes.columns.map(({ index, start, size: width }) => (
              <div
                key={index}
                role="columnheader"
                data-place={`:${index}`}
                style={{ left: start, width }}
                className={cn(headerLook(index >= left && index <= right), 'absolute inset-y-0')}
              >
                {getColumnLabel(index)}
              </div>
            ))}
          </div>
          {sizes.rows.map(({ index: row, start: y }) => (
            <div
              key={row}
              role="row"
              aria-rowindex={row + 1}
              style={{ top: y, height: sizes.rowHeight }}
              className="absolute inset-x-0"
            >
              <div
                role="rowheader"
                data-place={`${row}:`}
                style={{ width: sizes.headerWidth }}
                className={cn(headerLook(row >= top && row <= bottom), 'sticky left-0 z-20 h-full')}
              >
                {row + 1}
              </div>
              {sizes.columns.map(({ index: column, start, size: width }, shown) => {
                const place = { row, column }
                const value = workbook.valueOf(sheet.name, place)
                // Only this one cell gets the draft, so there is one field at most, however large
                // the selection is.
                const isActive = row === from.row && column === from.column
                return (
                  <GridCell
                    key={column}
                    id={nameId(place)}
                    {...{ place, texts, start, width, isActive, cursor }}
                    value={value}
                    room={isText(value) ? width + findRoom(row, shown + 1) : width}
                    isSelected={row >= top && row <= bottom && column >= left && column <= right}
                    isUnsaved={own?.has(nameCell(place)) ?? false}
                    draft={isActive ? draft?.text : undefined}
                    onLeave={takeFocusBack}
                  />
                )
              })}
            </div>
          ))}
        </div>
      </div>
    </div>
  )
}

const headerLook = (isSelected: boolean) =>
  cn(
    'flex items-center justify-center border-r border-b border-border bg-sunken text-secondary',
    isSelected ? 'text-fg' : 'text-muted',
  )

/** What was pressed. A header stands for its whole row or column, and the corner between them for everything. */
function findPlace(target: HTMLElement): Partial<CellPlace> | undefined {
  // The press may land on an element within a cell, so the nearest place around it counts. Outside
  // of all places nothing is answered.
  const [row, column] = target.closest<HTMLElement>('[data-place]')?.dataset.place?.split(':') ?? []
  if (row === undefined) return undefined
  // The parts are still strings here, so "0" is truthy and only an empty part becomes undefined.
  // "0:2" gives row 0 and column 2, ":2" only the column, and ":" neither.
  return { row: row ? Number(row) : undefined, column: column ? Number(column) : undefined }
}
