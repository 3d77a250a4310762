/* oxlint-disable jsx-a11y/prefer-tag-over-role -- a table takes up room for all of its cells, also for those that are not in the page */
import type { CellValue } from '@loomdesk/ipc/areas/documents'
import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { cn, keepFromParents, takeFocus } from '../ui/index.ts'
import { type CellPlace, type CellTexts, isDate, nameCell } from './cells.ts'
import type { SheetCursor } from './sheetCursor.ts'

interface GridCellProps {
  id: string
  place: CellPlace
  value: CellValue
  texts: CellTexts
  /** Where the column begins, and how wide it is. */
  start: number
  width: number
  /** How far its text can go on over empty cells. */
  room: number
  isSelected: boolean
  /** Keys go to it. */
  isActive: boolean
  isUnsaved: boolean
  /** What the person writes into it. */
  draft: string | undefined
  cursor: SheetCursor
  /** The sheet gets the focus back. */
  onLeave(): void
}

export function GridCell(props: GridCellProps) {
  const { id, place, value, texts, start, width, room, isSelected, isActive, isUnsaved, draft, cursor, onLeave } = props
  const onKeyDown = (event: KeyboardEvent) => {
    keepFromParents(event)
    if (event.nativeEvent.isComposing || !flushSync(() => cursor.pressInDraft(event))) return
    event.preventDefault()
    onLeave()
  }
  return (
    <div
      id={id}
      role="gridcell"
      aria-colindex={place.column + 1}
      aria-selected={isSelected}
      data-place={`${place.row}:${place.column}`}
      style={{ left: start, width }}
      className={cn(
        'absolute inset-y-0 flex items-center border-r border-b border-border px-2',
        (typeof value === 'number' || isDate(value)) && 'justify-end tabular-nums',
        isSelected && !isActive && 'bg-accent/12',
        isActive && 'z-10 outline-2 -outline-offset-1 outline-accent',
        isUnsaved &&
          'after:absolute after:top-0 after:right-0 after:border-4 after:border-accent after:border-b-transparent after:border-l-transparent',
      )}
    >
      {draft === undefined ? (
        <span
          style={{ maxWidth: room - 16 }}
          // The lines between the empty cells would run through it.
          className={cn('truncate', room > width && 'relative z-[1] shrink-0 bg-canvas')}
        >
          {texts.write(value)}
        </span>
      ) : (
        <input
          ref={takeFocus}
          data-global-shortcuts
          aria-label={nameCell(place)}
          value={draft}
          onChange={(event) => cursor.write(event.target.value)}
          onKeyDown={onKeyDown}
          onCopy={keepFromParents}
          onCut={keepFromParents}
          onPaste={keepFromParents}
          onBlur={() => cursor.enter()}
          className="absolute inset-y-0 left-0 z-10 field-sizing-content max-w-100 min-w-full bg-raised px-2 text-field outline-2 -outline-offset-1 outline-accent"
        />
      )}
    </div>
  )
}
