/*
 * Wraps the canvas in a context menu whose entries depend on what was pressed. A press leaves its
 * element in a ref; when the menu opens, that element is resolved to a box, a line or the bare
 * canvas and kept as state for rendering. Opening also brings the selection in line with the
 * target, because the entries for boxes and lines are handed no id and leave it to the drawing
 * what they apply to.
 */
import { ClipboardPaste, Copy, CopyPlus, LayoutTemplate, SquareDashedMousePointer, Trash2 } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuLabel,
  ContextMenuSeparator,
  ContextMenuTrigger,
} from '../ui/index.ts'
import { findBoxId } from './canvasItems.ts'
import { clipboard, useDrawing } from './drawing.ts'
import { MODIFIER } from './ShortcutsDialog.tsx'
import { TEMPLATES } from './templates.ts'

/**
 * The bare canvas has no id, so code must check `kind` before it reads one.
 */
type Target = { kind: 'node' | 'edge'; id: string } | { kind: 'canvas' }

/** What lies under the pointer. */
function findTarget(element: Element): Target {
  // Boxes carry their id in `data-box`, while lines are looked up by the `data-id` of their
  // element. Both searches climb from the pressed element, so a press on a label or icon inside
  // still counts.
  const nodeId = findBoxId(element)
  if (nodeId !== undefined) return { kind: 'node', id: nodeId }
  const edgeId = element.closest<HTMLElement>('.react-flow__edge')?.dataset['id']
  return edgeId === undefined ? { kind: 'canvas' } : { kind: 'edge', id: edgeId }
}

interface FlowboardMenuProps {
  /** The canvas. */
  children: ReactNode
  onTemplate(id: string): void
}

/** What the right mouse button offers, or a long press. */
export function FlowboardMenu({ children, onTemplate }: FlowboardMenuProps) {
  const { t } = useTranslation()
  const drawing = useDrawing()
  // Pasting is offered only while this holds something.
  const cut = useStore(clipboard)
  const [target, setTarget] = useState<Target>({ kind: 'canvas' })
  // A ref and not state, since a press alone must not draw the menu again; only opening turns it
  // into a target.
  const pressed = useRef<Element>(null)
  // Runs in the capture phase, so a handler further down that stops the event cannot keep the
  // element from being remembered.
  const press = (event: { target: EventTarget }) => {
    pressed.current = event.target as Element
  }
  const open = () => {
    // The assertion relies on a press having been captured before the menu opens.
    const found = findTarget(pressed.current!)
    setTarget(found)
    // Read once at the moment of opening; nothing here subscribes to the selection, so selecting
    // does not render the menu.
    const { nodes, edges } = drawing.selection.getState()
    // Within a selection of several, the menu is for all of them.
    if (found.kind === 'node' && !nodes.has(found.id)) drawing.select([found.id])
    // The same rule for lines: one that is already selected keeps the selection as it is, another
    // is selected alone.
    if (found.kind === 'edge' && !edges.has(found.id)) drawing.select([], [found.id])
  }
  return (
    <ContextMenu onOpenChange={(isOpen) => isOpen && open()}>
      {/* A long press opens it without an event of its own where the system knows none. */}
      <ContextMenuTrigger
        asChild
        onPointerDownCapture={press}
        onContextMenuCapture={press}
        // Lifting the finger after a long press would choose what has opened below it.
        onTouchEndCapture={(event) => {
          // The trigger is in the state `open` only once the long press has worked, so ordinary
          // taps on the canvas keep their default action.
          if (event.currentTarget.dataset['state'] === 'open') event.preventDefault()
        }}
      >
        {children}
      </ContextMenuTrigger>
      <ContextMenuContent>
        {target.kind === 'node' && (
          <>
            <ContextMenuItem icon={CopyPlus} shortcut={`${MODIFIER} D`} onSelect={drawing.duplicate}>
              {t('flowboard.duplicate')}
            </ContextMenuItem>
            <ContextMenuItem icon={Copy} shortcut={`${MODIFIER} C`} onSelect={drawing.copy}>
              {t('flowboard.copy')}
            </ContextMenuItem>
          </>
        )}
        {target.kind !== 'canvas' && (
          <ContextMenuItem danger icon={Trash2} shortcut="Delete" onSelect={drawing.deleteSelected}>
            {t('flowboard.delete')}
          </ContextMenuItem>
        )}
        {target.kind === 'canvas' && (
          <>
            {cut && (
              <ContextMenuItem icon={ClipboardPaste} shortcut={`${MODIFIER} V`} onSelect={drawing.paste}>
                {t('flowboard.paste')}
              </ContextMenuItem>
            )}
            <ContextMenuItem icon={SquareDashedMousePointer} shortcut={`${MODIFIER} A`} onSelect={drawing.selectAll}>
              {t('flowboard.selectAll')}
            </ContextMenuItem>
            <ContextMenuSeparator />
            <ContextMenuLabel>{t('flowboard.templates')}</ContextMenuLabel>
            {TEMPLATES.map(({ id, label }) => (
              <ContextMenuItem key={id} icon={LayoutTemplate} onSelect={() => onTemplate(id)}>
                {t(label)}
              </ContextMenuItem>
            ))}
          </>
        )}
      </ContextMenuContent>
    </ContextMenu>
  )
}
