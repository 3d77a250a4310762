import { MAX_TITLE_LENGTH } from '@loomdesk/ipc/constants/title'
import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { cn } from './cn.ts'
import { Input } from './Input.tsx'
import { keepFromParents } from './keepFromParents.ts'
import { ListRow, rowLayout } from './ListRow.tsx'

export interface EditableTitleProps {
  title: string
  /** A click: selects or opens the item. */
  onActivate(): void
  /** A new name, never an empty one. The caller reports a failure. */
  onRename(newTitle: string): void
  /** What kind of item it is, for assistive technology. */
  label: string
  adornment?: ReactNode
  /** Stands at the end of the row. */
  note?: ReactNode
  className?: string
  'aria-current'?: boolean | 'page'
}

/** A row whose title takes a new name after a double click. Enter and leaving the field keep the name, Escape does not. */
export function EditableTitle({
  title,
  onActivate,
  onRename,
  label,
  adornment,
  note,
  className,
  'aria-current': current,
}: EditableTitleProps) {
  const [isRenaming, setRenaming] = useState(false)
  const row = useRef<HTMLButtonElement>(null)
  // Removing the field takes its focus too, which must not end the renaming a second time.
  const isOver = useRef(false)

  const end = (name?: string) => {
    if (isOver.current) return
    isOver.current = true
    setRenaming(false)
    const trimmed = name?.trim()
    if (trimmed && trimmed !== title) onRename(trimmed)
  }
  const endByKey = (event: KeyboardEvent, name?: string) => {
    // The row takes the focus back and would take the Enter as a click.
    event.preventDefault()
    flushSync(() => end(name))
    row.current?.focus()
  }

  if (isRenaming) {
    return (
      // On a phone the row lies in a sheet, which Escape would close.
      <div data-global-shortcuts-disabled className={cn(rowLayout, className)}>
        {adornment}
        <Input
          aria-label={`${label}: ${title}`}
          defaultValue={title}
          maxLength={MAX_TITLE_LENGTH}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the double click asked for it
          autoFocus
          onFocus={(event) => event.target.select()}
          onBlur={(event) => end(event.target.value)}
          onKeyDown={(event) => {
            keepFromParents(event)
            if (event.key === 'Enter' && !event.nativeEvent.isComposing) endByKey(event, event.currentTarget.value)
            if (event.key === 'Escape') endByKey(event)
          }}
          // Moves the field by its padding, so that the name does not jump.
          className="-ml-[9px] flex-1"
        />
      </div>
    )
  }
  return (
    <ListRow
      ref={row}
      aria-current={current || undefined}
      onClick={(event) => {
        // The second click of a double click renames and nothing else.
        if (event.detail < 2) onActivate()
      }}
      onDoubleClick={() => {
        isOver.current = false
        setRenaming(true)
      }}
      className={className}
    >
      {adornment}
      <span className="truncate">{title}</span>
      {note && <span className="ml-auto flex shrink-0 items-center">{note}</span>}
    </ListRow>
  )
}
