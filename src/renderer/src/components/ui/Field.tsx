import { createContext, useContext, useId, type ReactNode } from 'react'
import { cn } from './cn.ts'

interface FieldControl {
  id: string
  'aria-describedby'?: string
  invalid?: boolean
}

const FieldContext = createContext<FieldControl | undefined>(undefined)

/** What a control of the kit takes from the `Field` around it. */
export function useFieldControl(): FieldControl | undefined {
  return useContext(FieldContext)
}

export interface FieldProps {
  label: string
  /** One sentence that helps to choose. */
  hint?: ReactNode
  /** Replaces the hint, and marks the control as invalid. */
  error?: ReactNode
  /** One control of the kit. It is tied to label, hint and error by itself. */
  children: ReactNode
  className?: string
}

export function Field({ label, hint, error, children, className }: FieldProps) {
  const id = useId()
  const note = error || hint
  const noteId = `${id}-note`
  return (
    <FieldContext value={{ id, 'aria-describedby': note ? noteId : undefined, invalid: Boolean(error) }}>
      <div className={cn('flex flex-col gap-1.5', className)}>
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {children}
        {note && (
          <p
            id={noteId}
            role={error ? 'alert' : undefined}
            className={cn('text-secondary text-pretty', error ? 'text-error' : 'text-muted')}
          >
            {note}
          </p>
        )}
      </div>
    </FieldContext>
  )
}
