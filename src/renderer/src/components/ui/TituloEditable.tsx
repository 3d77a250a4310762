import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { Input } from './Input.tsx'
import { ListRow } from './ListRow.tsx'

export interface TituloEditableProps {
  titulo: string
  /** A click: selects or opens the item. */
  onActivar(): void
  /** A new name, never an empty one. The caller reports a failure. */
  onRenombrar(nuevoTitulo: string): void
  /** What kind of item it is, for assistive technology. */
  etiqueta: string
  adorno?: ReactNode
  className?: string
  'aria-current'?: boolean | 'page'
}

/** A row whose title takes a new name after a double click. Enter and leaving the field keep the name, Escape does not. */
export function TituloEditable({
  titulo,
  onActivar,
  onRenombrar,
  etiqueta,
  adorno,
  className,
  'aria-current': current,
}: TituloEditableProps) {
  const [isRenaming, setRenaming] = useState(false)
  const row = useRef<HTMLButtonElement>(null)
  // Removing the field takes its focus too, which must not end the renaming a second time.
  const isOver = useRef(false)

  const end = (name?: string) => {
    if (isOver.current) return
    isOver.current = true
    setRenaming(false)
    const trimmed = name?.trim()
    if (trimmed && trimmed !== titulo) onRenombrar(trimmed)
  }
  const endByKey = (event: KeyboardEvent, name?: string) => {
    // The row takes the focus back and would take the Enter as a click.
    event.preventDefault()
    flushSync(() => end(name))
    row.current?.focus()
  }

  if (isRenaming) {
    return (
      <Input
        aria-label={`${etiqueta}: ${titulo}`}
        defaultValue={titulo}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the double click asked for it
        autoFocus
        onFocus={(event) => event.target.select()}
        onBlur={(event) => end(event.target.value)}
        onKeyDown={(event) => {
          event.stopPropagation()
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) endByKey(event, event.currentTarget.value)
          if (event.key === 'Escape') endByKey(event)
        }}
        className={className}
      />
    )
  }
  return (
    <ListRow
      ref={row}
      aria-current={current || undefined}
      onClick={(event) => {
        // The second click of a double click renames and nothing else.
        if (event.detail < 2) onActivar()
      }}
      onDoubleClick={() => {
        isOver.current = false
        setRenaming(true)
      }}
      className={className}
    >
      {adorno}
      <span className="truncate">{titulo}</span>
    </ListRow>
  )
}
