/*
 * Provides the kit's single-line, search and multi-line text fields with one shared look. Inside a
 * `Field` they take over its id, description and error state, which ties them to its label;
 * outside one they work on their own.
 */
import { Search } from 'lucide-react'
import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import TextareaAutosize, { type TextareaAutosizeProps } from 'react-textarea-autosize'
import { cn } from './cn.ts'
import { useFieldControl } from './Field.tsx'
import { Icon } from './Icon.tsx'

export const fieldLook =
  'focus-ring w-full min-w-0 rounded-control border border-border-strong bg-surface px-2 text-field text-fg transition-colors ' +
  'hover:border-muted disabled:pointer-events-none disabled:opacity-50 aria-invalid:border-error aria-invalid:[--ring:var(--ad-error)]'

export interface InputProps extends ComponentProps<'input'> {
  invalid?: boolean
}

export function Input({ invalid, className, ...rest }: InputProps) {
  // `rest` is spread last, so an id given by the caller replaces the field's and breaks the tie to
  // its label. An error of the field still marks the control when `invalid` is false.
  const { invalid: isFieldInvalid, ...field } = useFieldControl() ?? {}
  return (
    <input
      {...field}
      aria-invalid={invalid || isFieldInvalid || undefined}
      className={cn(fieldLook, 'h-control', className)}
      {...rest}
    />
  )
}

/** Its label is its placeholder too. */
export function SearchInput({ label, className, ...rest }: InputProps & { label: string }) {
  // `className` goes to the wrapper, not the input. The icon ignores the pointer, so a click on it
  // reaches the input beneath, whose left padding keeps the text clear of it.
  return (
    <div className={cn('relative', className)}>
      <Icon icon={Search} className="pointer-events-none absolute inset-y-0 left-2 my-auto text-subtle" />
      <Input type="search" aria-label={label} placeholder={label} className="pl-8" {...rest} />
    </div>
  )
}

export interface TextareaProps extends TextareaAutosizeProps {
  invalid?: boolean
  ref?: React.Ref<HTMLTextAreaElement>
}

/** Grows with its text between `minRows` and `maxRows`. */
export function Textarea({ invalid, className, minRows = 3, ref, ...rest }: TextareaProps) {
  const { invalid: isFieldInvalid, ...field } = useFieldControl() ?? {}
  const area = useRef<HTMLTextAreaElement>(null)
  // The component needs the element itself for measuring, so the caller's ref is served from the
  // inner one.
  useImperativeHandle(ref, () => area.current!, [])
  // The height is measured with each rendering, and a panel that opens or is dragged wider changes the lines.
  const [, setWidth] = useState(0)
  // Storing the width only serves to trigger a rendering. Growing in height leaves the width
  // equal, and React skips an unchanged state, so the observer does not feed itself.
  useLayoutEffect(() => {
    const widths = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    widths.observe(area.current!)
    return () => widths.disconnect()
  }, [])
  return (
    <TextareaAutosize
      {...field}
      ref={area}
      minRows={minRows}
      aria-invalid={invalid || isFieldInvalid || undefined}
      className={cn(fieldLook, 'min-h-control resize-none py-1', className)}
      {...rest}
    />
  )
}
