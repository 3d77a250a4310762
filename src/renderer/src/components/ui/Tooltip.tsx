import { Tooltip as Primitive } from 'radix-ui'
import type { FocusEvent, ReactElement, ReactNode } from 'react'
import { Kbd } from './Kbd.tsx'

export interface TooltipProps {
  /** Without content the child stands alone. */
  content?: ReactNode
  shortcut?: string
  side?: 'top' | 'right' | 'bottom' | 'left'
  delayDuration?: number
  children: ReactElement
}

/** A hint on its one child, on hover and on keyboard focus. */
export function Tooltip({ content, shortcut, side = 'top', delayDuration = 300, children }: TooltipProps) {
  if (!content) return children
  return (
    <Primitive.Provider delayDuration={delayDuration}>
      <Primitive.Root>
        <Primitive.Trigger asChild onFocus={keepClosedForPointer}>
          {children}
        </Primitive.Trigger>
        <Primitive.Portal>
          <Primitive.Content
            side={side}
            sideOffset={6}
            collisionPadding={8}
            className="z-50 flex max-w-80 animate-fade items-baseline gap-2 rounded-control border border-border bg-raised px-2 py-1 text-secondary text-fg shadow-float"
          >
            {content}
            {shortcut && <Kbd>{shortcut}</Kbd>}
          </Primitive.Content>
        </Primitive.Portal>
      </Primitive.Root>
    </Primitive.Provider>
  )
}

/** A menu that a click closed gives the focus back to its button, which is no reason to explain the button. */
function keepClosedForPointer(event: FocusEvent) {
  if (document.documentElement.dataset.focusSource === 'pointer') event.preventDefault()
}
