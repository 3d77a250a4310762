/*
 * Three controls for choosing: a switch, a checkbox and a row of segments. None keeps its own
 * state: each reports the wanted value, and the caller passes it back to make it hold. The first
 * two are native checkboxes that can take their attributes from the form field around them, while
 * the segments are a Radix radio group with a label of its own.
 */
import type { LucideIcon } from 'lucide-react'
import { RadioGroup } from 'radix-ui'
import type { ComponentProps, ReactNode } from 'react'
import { cn } from './cn.ts'
import { useFieldControl } from './Field.tsx'
import { Icon } from './Icon.tsx'

interface ToggleProps extends Omit<ComponentProps<'input'>, 'type' | 'onChange' | 'checked' | 'size'> {
  checked: boolean
  /**
   * Gets the state the person asks for, not the event. The input is controlled, so it falls back
   * to `checked` if the caller does not take the new state over.
   */
  onCheckedChange(checked: boolean): void
}

/** For what takes effect at once. Named by the `Field` around it or by `aria-label`. */
export function Switch({ checked, onCheckedChange, className, ...rest }: ToggleProps) {
  // `invalid` is no attribute of an input and is dropped here. Outside a field there is nothing to
  // spread.
  const { invalid: _, ...field } = useFieldControl() ?? {}
  return (
    <input
      {...field}
      type="checkbox"
      role="switch"
      checked={checked}
      aria-checked={checked}
      onChange={(event) => onCheckedChange(event.target.checked)}
      className={cn(
        'focus-ring touch-target h-4 w-7 shrink-0 appearance-none rounded-full bg-border-strong transition-colors',
        'before:absolute before:top-0.5 before:left-0.5 before:size-3 before:rounded-full before:bg-canvas before:transition-transform',
        'checked:bg-accent checked:before:translate-x-3 disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      {...rest}
    />
  )
}

/** For a choice that is sent later, or one of several. Its children are its label. */
export function Checkbox({ onCheckedChange, className, children, ...rest }: ToggleProps & { children?: ReactNode }) {
  const { invalid: _, ...field } = useFieldControl() ?? {}
  // `checked` reaches the input through `rest`. With children the field's attributes are left out,
  // since the label around the box names it and several such boxes can stand in one field.
  const box = (
    <input
      {...(children ? {} : field)}
      type="checkbox"
      onChange={(event) => onCheckedChange(event.target.checked)}
      className={cn(
        'focus-ring touch-target checkbox-mark size-4 shrink-0 appearance-none rounded-control border border-border-strong bg-surface',
        'transition-colors checked:border-accent checked:bg-accent disabled:pointer-events-none disabled:opacity-50',
        className,
      )}
      {...rest}
    />
  )
  // A box alone has no label here, so its name must come from the field or from `aria-label`.
  if (!children) return box
  return (
    <label className="flex min-h-control items-center gap-2">
      {box}
      {children}
    </label>
  )
}

export interface SegmentedControlProps<Value extends string> {
  /** The accessible name of the whole. */
  label: string
  /**
   * The values serve as keys and tell the segments apart, so each may occur only once.
   */
  options: readonly { value: Value; label: string; icon?: LucideIcon }[]
  /** Empty while none of them holds. */
  value: Value | ''
  /**
   * `NoInfer` lets `options` and `value` alone settle the type, so a handler that takes any string
   * does not widen it.
   */
  onValueChange(value: NoInfer<Value>): void
  disabled?: boolean
  className?: string
}

/** Two to four short choices side by side, of which one holds. */
export function SegmentedControl<Value extends string>({
  label,
  options,
  value,
  onValueChange,
  disabled,
  className,
}: SegmentedControlProps<Value>) {
  // An empty `value` matches no segment yet keeps the group controlled; with undefined Radix would
  // keep a choice of its own. The cast holds because Radix reports the value of one of the items
  // below.
  return (
    <RadioGroup.Root
      aria-label={label}
      orientation="horizontal"
      value={value}
      onValueChange={(next) => onValueChange(next as Value)}
      disabled={disabled}
      className={cn('inline-flex rounded-control bg-sunken p-0.5 ring-1 ring-border ring-inset', className)}
    >
      {options.map((option) => (
        <RadioGroup.Item
          key={option.value}
          value={option.value}
          className={cn(
            'focus-ring touch-target inline-flex h-[calc(var(--ad-control)-4px)] cursor-default items-center justify-center gap-1.5 rounded-[3px] px-2.5',
            'whitespace-nowrap text-muted transition-colors hover:text-fg disabled:pointer-events-none disabled:opacity-50',
            'data-[state=checked]:bg-raised data-[state=checked]:text-fg data-[state=checked]:ring-1 data-[state=checked]:ring-border',
          )}
        >
          {option.icon && <Icon icon={option.icon} size="sm" />}
          {option.label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
