import { Slot, Tooltip as Primitive } from 'radix-ui'
import { useEffect, useImperativeHandle, useRef, useState, type ReactElement, type ReactNode, type Ref } from 'react'
import { flushSync } from 'react-dom'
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
export function Tooltip({ content, children, ...rest }: TooltipProps) {
  // A list has hundreds of buttons of which most are never touched, and a tooltip costs more than a button.
  const [firstTouch, setFirstTouch] = useState<FirstTouch>()
  if (!content) return children
  const begin = (kind: FirstTouch['kind']) => (event: React.SyntheticEvent) => {
    // A menu that a click closed gives the focus back to its button, which is no reason to explain the button.
    if (firstTouch || (kind === 'focus' && document.documentElement.dataset.focusSource === 'pointer')) return
    setFirstTouch({ kind, element: event.currentTarget, event: event.nativeEvent })
  }
  return (
    <>
      <Slot.Root onPointerEnter={begin('pointermove')} onFocus={begin('focus')}>
        {children}
      </Slot.Root>
      {firstTouch && <TouchedTooltip content={content} firstTouch={firstTouch} {...rest} />}
    </>
  )
}

interface FirstTouch {
  kind: 'pointermove' | 'focus'
  element: Element
  event: Event
}

type TouchedTooltipProps = Omit<TooltipProps, 'children'> & { firstTouch: FirstTouch }

function TouchedTooltip({ content, shortcut, side = 'top', delayDuration = 300, firstTouch }: TouchedTooltipProps) {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    if (!isOpen) return undefined
    // Escape is meant for what lies below, such as a dialog that opens with the focus on its first button. Each layer only
    // hears of the key while it is the topmost one, so the hint has to be gone by then.
    const leave = ({ key }: KeyboardEvent) => key === 'Escape' && flushSync(() => setOpen(false))
    addEventListener('keydown', leave, true)
    return () => removeEventListener('keydown', leave, true)
  }, [isOpen])
  return (
    <Primitive.Provider delayDuration={delayDuration}>
      <Primitive.Root open={isOpen} onOpenChange={setOpen}>
        <Primitive.Trigger asChild>
          <ElementInPage firstTouch={firstTouch} />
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

type Listener = (event: Event) => void

interface ElementInPageProps {
  firstTouch: FirstTouch
  ref?: Ref<Element>
  // What the trigger wants to hear of.
  onPointerMove?: Listener
  onPointerLeave?: Listener
  onPointerDown?: Listener
  onFocus?: Listener
  onBlur?: Listener
  onClick?: Listener
}

/** Lends an element that is in the page already to the trigger around it. */
function ElementInPage({ firstTouch, ref, ...props }: ElementInPageProps) {
  const { kind, element, event } = firstTouch
  useImperativeHandle(ref, () => element, [element])
  const listeners: Record<string, Listener | undefined> = {
    pointermove: props.onPointerMove,
    pointerleave: props.onPointerLeave,
    pointerdown: props.onPointerDown,
    focus: props.onFocus,
    blur: props.onBlur,
    click: props.onClick,
  }
  const hearFirst = useRef(() => listeners[kind]?.(event))
  useEffect(() => hearFirst.current(), [])
  useEffect(() => {
    const stop = new AbortController()
    for (const [type, listener] of Object.entries(listeners)) {
      if (listener) element.addEventListener(type, listener, { signal: stop.signal })
    }
    return () => stop.abort()
  })
  return null
}
