import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'
import { Tooltip } from './Tooltip.tsx'

const base =
  'focus-ring inline-flex shrink-0 cursor-default items-center justify-center rounded-control font-medium ' +
  'whitespace-nowrap transition-colors select-none disabled:pointer-events-none disabled:opacity-50'

const variants = {
  primary: 'bg-accent text-on-accent hover:bg-accent/90 active:bg-accent/80',
  secondary: 'border border-border bg-surface text-fg hover:bg-fg/6 active:bg-fg/10 aria-expanded:bg-fg/6',
  ghost: 'text-muted hover:bg-fg/8 hover:text-fg active:bg-fg/12 aria-expanded:bg-fg/8 aria-expanded:text-fg',
  danger: 'bg-error text-canvas hover:bg-error/90 active:bg-error/80',
}

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: keyof typeof variants
  size?: 'sm' | 'md' | 'lg'
}

const sizes = {
  sm: 'h-control-sm gap-1 px-2 text-secondary',
  md: 'h-control gap-1.5 px-3 text-interface',
  lg: 'h-control-lg gap-2 px-4 text-interface',
}

/** Submits a form only with `type="submit"`. */
export function Button({ variant = 'primary', size = 'md', type = 'button', className, ...rest }: ButtonProps) {
  return <button type={type} className={cn(base, variants[variant], sizes[size], className)} {...rest} />
}

const squares = { sm: 'size-control-sm', md: 'size-control', lg: 'size-control-lg' }

export interface IconButtonProps extends Omit<ButtonProps, 'children'> {
  icon: LucideIcon
  /** Its accessible name and its tooltip. */
  label: string
  /** Shown in the tooltip behind the label, as people read it: "Ctrl N". */
  shortcut?: string
}

/** A quiet button that is only an icon. As a menu's trigger it goes inside `DropdownMenuTrigger asChild`. */
export function IconButton({
  icon,
  label,
  shortcut,
  variant = 'ghost',
  size = 'md',
  type = 'button',
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Tooltip content={label} shortcut={shortcut}>
      <button
        type={type}
        aria-label={label}
        className={cn(base, variants[variant], squares[size], className)}
        {...rest}
      >
        <Icon icon={icon} size={size === 'sm' ? 'sm' : 'md'} />
      </button>
    </Tooltip>
  )
}
