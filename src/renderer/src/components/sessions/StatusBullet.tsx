/*
 * Draws the status of a session as a small icon with a translated label for screen readers. The
 * status picks colour and shape from one table and also completes the translation key. Shapes
 * inherit an unfilled, rounded stroke in the current colour from the svg, and those that need a
 * fill or no stroke set it themselves.
 */
import type { ReactNode } from 'react'
import { cn } from '../ui/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import type { SidebarStatus } from './sidebarStatus.ts'

// A shape of its own for each, since not everybody tells the colours apart.
const looks: Record<SidebarStatus, { color: string; shape: ReactNode }> = {
  working: { color: 'animate-loom-beat text-accent', shape: <circle cx="6" cy="6" r="3.5" fill="currentColor" /> },
  waiting_approval: { color: 'text-warning', shape: <path d="M6 1.5 11 10.5H1Z" fill="currentColor" /> },
  interrupted: { color: 'text-warning', shape: <path d="M4 2.5v7M8 2.5v7" /> },
  error: { color: 'text-error', shape: <path d="m3 3 6 6M9 3 3 9" /> },
  pending_review: { color: 'text-success', shape: <path d="m2 6.5 2.75 2.75L10 3.5" /> },
  done: { color: 'text-subtle', shape: <circle cx="6" cy="6" r="1.5" fill="currentColor" stroke="none" /> },
  stopped: { color: 'text-subtle', shape: <circle cx="6" cy="6" r="1.5" fill="currentColor" stroke="none" /> },
}

/** How a session stands, in the room of a letter. */
export function StatusBullet({ status, className }: { status: SidebarStatus; className?: string }) {
  const { t } = useTranslation()
  const { color, shape } = looks[status]
  // Shapes are drawn in a box of 12 by 12 units, and the stroke adds half its width outside. The
  // working circle has radius 3.5, so with 0.875 of stroke it spans 1.625 to 10.375 and is not
  // clipped.
  return (
    <svg
      role="img"
      aria-label={t(`sidebar.status.${status}`)}
      viewBox="0 0 12 12"
      className={cn(
        'size-3 shrink-0 fill-none stroke-current stroke-[1.75] [stroke-linecap:round] [stroke-linejoin:round]',
        color,
        className,
      )}
    >
      {shape}
    </svg>
  )
}
