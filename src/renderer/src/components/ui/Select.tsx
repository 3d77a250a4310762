/*
 * Draws a native select from a list of options and joins it to the form field around it, if there
 * is one. The caller's props are spread last, so one that is given twice wins over the field's.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { useFieldControl } from './Field.tsx'
import { fieldLook } from './Input.tsx'

interface SelectOption {
  value: string
  label: string
  disabled?: boolean
}

export interface SelectProps extends Omit<ComponentProps<'select'>, 'children'> {
  options: readonly SelectOption[]
}

/** The browser's own drop-down list, which phones show in their own way. */
export function Select({ options, className, ...rest }: SelectProps) {
  // `invalid` is taken out because the element knows it only as `aria-invalid`.
  const { invalid, ...field } = useFieldControl() ?? {}
  return (
    <select
      {...field}
      aria-invalid={invalid || undefined}
      className={cn(fieldLook, 'select-chevron h-control w-auto pr-7 text-ellipsis', className)}
      {...rest}
    >
      {options.map(({ value, label, disabled }) => (
        <option key={value} value={value} disabled={disabled} className="bg-raised text-fg">
          {label}
        </option>
      ))}
    </select>
  )
}
