/*
 * Draws one box of the board for React Flow: a bare coloured block when seen from far away, and
 * otherwise its shape with icon, label, resizer and connection points. Which label is being
 * written is kept in the `editing` store of the `Drawing` from the context, so a box swaps its
 * label for the editor when that store names its id. The editor passes each keystroke to the
 * drawing and ends the edit on Enter, Escape, blur or unmount.
 */
import { isFlowboardIconId } from '@loomdesk/ipc/constants/flowboardIcons'
import { FLOWBOARD_SIDES } from '@loomdesk/ipc/constants/flowboard'
import { Handle, type NodeProps, NodeResizer } from '@xyflow/react'
import { createContext, memo, useContext, useEffect, useRef, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Store, useStore } from '../../store/index.ts'
import { keepFromParents } from '../ui/index.ts'
import { BoxShape } from './BoxShape.tsx'
import { type BoxNode, POSITIONS } from './canvasItems.ts'
import { type Drawing, DrawingContext } from './drawing.ts'
import { FlowboardIcon } from './FlowboardIcon.tsx'

/** Seen from so far away that nobody can read a label. */
export const FarContext = createContext(false)

/**
 * Takes the place of the editing store where no drawing is provided, because the hook has to run
 * on every render. Its null matches no box.
 */
const nobody = new Store<string | null>(null)

/** A box on the canvas, which draws all of them with each move of one: only those that have changed are drawn anew. */
export const BoxView = memo(function BoxView({ id, data, selected, width = 0, height = 0 }: NodeProps<BoxNode>) {
  const drawing = useContext(DrawingContext)
  const isFar = useContext(FarContext)
  const isEditing = useStore(drawing?.editing ?? nobody, (editing) => editing === id)
  // Without a text colour, a box with its own fill gets one from the fill's lightness: 0.8 gives
  // (0.65 - 0.8) * 1000 = -150, clamped to a dark 0.2, while 0.5 gives 150, clamped to a light
  // 0.98.
  const { shape, icon, fill, stroke, textColor, label } = data
  // A box whose label is being written keeps its full form at any zoom. The plain block would
  // unmount the editor, and its cleanup would end the edit.
  if (isFar && !isEditing) {
    const background = fill ?? (shape === 'text' ? 'transparent' : 'var(--board-fill)')
    return <div className="board-far size-full" style={{ background, borderColor: stroke }} />
  }
  return (
    <>
      <BoxShape {...{ shape, fill, stroke, width, height }} />
      <div
        className="board-box relative flex size-full flex-col items-center justify-center gap-1"
        data-shape={shape}
        style={{ color: textColor ?? (fill && pickReadable(fill)) }}
        onDoubleClick={() => drawing?.beginLabel(id)}
      >
        {icon && isFlowboardIconId(icon) && <FlowboardIcon id={icon} size={Math.min(28, height / 2.5)} />}
        {isEditing ? (
          <LabelEditor drawing={drawing!} id={id} label={label} />
        ) : (
          label && <span className="max-w-full text-center wrap-anywhere whitespace-pre-wrap">{label}</span>
        )}
      </div>
      {drawing && <NodeResizer isVisible={selected && !isEditing} minWidth={24} minHeight={24} />}
      {drawing &&
        FLOWBOARD_SIDES.map((side) => <Handle key={side} id={side} type="source" position={POSITIONS[side]} />)}
    </>
  )
})

/** Dark or light, whichever can be read on a colour of the person's own. */
const pickReadable = (fill: string) => `oklch(from ${fill} clamp(0.2, (0.65 - l) * 1000, 0.98) 0 0)`

function LabelEditor({ drawing, id, label }: { drawing: Drawing; id: string; label: string }) {
  const { t } = useTranslation()
  // Stays as it was when the editor opened, while `label` follows each keystroke, so Escape can
  // write the old text back.
  const [initial] = useState(label)
  const area = useRef<HTMLTextAreaElement>(null)
  useEffect(() => {
    area.current?.focus({ preventScroll: true })
    area.current?.select()
    // The label's editor closes with its box, even if another person deletes that.
    return () => {
      // The edit may have moved on to another box by now, and ending it without this check would
      // close that box's editor.
      if (drawing.editing.getState() === id) drawing.endLabel()
    }
  }, [drawing, id])
  const finish = () => {
    // Looked up before the edit ends, because a textarea that has left the page finds no box
    // around it.
    const box = area.current?.closest<HTMLElement>('.react-flow__node')
    drawing.endLabel()
    box?.focus({ preventScroll: true })
  }
  return (
    <textarea
      ref={area}
      aria-label={t('flowboard.text')}
      value={label}
      rows={1}
      className="nodrag nopan nowheel field-sizing-content max-w-full min-w-12 resize-none bg-transparent text-center wrap-anywhere outline-none"
      onChange={(event) => drawing.writeLabel(id, event.target.value)}
      onBlur={() => drawing.editing.getState() === id && drawing.endLabel()}
      onKeyDown={(event) => {
        keepFromParents(event)
        // While an input method composes a character, Enter and Escape belong to it and must not
        // close the editor.
        if (event.nativeEvent.isComposing) return
        if (event.key === 'Escape') drawing.writeLabel(id, initial)
        // Shift+Enter passes by here and breaks the line as usual.
        if (event.key === 'Escape' || (event.key === 'Enter' && !event.shiftKey)) {
          event.preventDefault()
          finish()
        }
      }}
    />
  )
}
