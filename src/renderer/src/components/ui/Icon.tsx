import type { LucideIcon } from 'lucide-react'
import { cn } from './cn.ts'

const edges = { xs: 12, sm: 14, md: 16, lg: 20 }

export interface IconProps {
  icon: LucideIcon
  size?: keyof typeof edges
  /** Makes the icon an image of that name. Without it, assistive technology passes over it. */
  label?: string
  className?: string
}

export function Icon({ icon: Shape, size = 'md', label, className }: IconProps) {
  return (
    <Shape
      size={edges[size]}
      strokeWidth={1.75}
      absoluteStrokeWidth
      className={cn('shrink-0', className)}
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
    />
  )
}
