/*
 * Draws a still picture on a canvas, lets the pointer put strokes on top, and hands the flattened
 * result back as a PNG. Until the picture has loaded there is no canvas and sending is disabled. A
 * press starts a running stroke, moves extend it, and release or cancel adds it to the finished
 * ones. The canvas is repainted from state after each change of picture or strokes, so undoing is
 * nothing more than a shorter list.
 */
import { ArrowUpRight, Circle, Square, Spline, Trash2, Undo2 } from 'lucide-react'
import { useEffect, useRef, useState, type PointerEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { Button, cn, IconButton, takeFocus } from '../ui/index.ts'
import {
  drawStroke,
  extendStroke,
  isVisible,
  MARK_COLOURS,
  MARK_TOOLS,
  thicknessFor,
  type MarkTool,
  type Point,
  type Stroke,
} from './strokes.ts'

/**
 * Looked up with each name in MARK_TOOLS, so a tool added there needs an entry here too.
 */
const toolLooks = {
  rectangle: { icon: Square, label: 'browser.markRect' },
  ellipse: { icon: Circle, label: 'browser.markCircle' },
  arrow: { icon: ArrowUpRight, label: 'browser.markArrow' },
  free: { icon: Spline, label: 'browser.markFree' },
} as const

interface PageAnnotatorProps {
  /** The frozen page, as a PNG. */
  pngBase64: string
  /**
   * Blocks sending while true. Drawing and closing stay possible.
   */
  isSaving: boolean
  /**
   * Gets bare base64 without the data URL prefix, in the picture's natural size and not the size
   * shown.
   */
  onSend(pngBase64: string): void
  onClose(): void
}

/** Lets the person draw on a picture of the page. */
export function PageAnnotator({ pngBase64, isSaving, onSend, onClose }: PageAnnotatorProps) {
  const { t } = useTranslation()
  const [picture, setPicture] = useState<HTMLImageElement>()
  const [strokes, setStrokes] = useState<readonly Stroke[]>([])
  // The stroke under the pointer. It stays out of `strokes` until it ends, so undo and clear leave
  // it alone and it can be dropped without a trace.
  const [running, setRunning] = useState<Stroke>()
  const [tool, setTool] = useState<MarkTool>(MARK_TOOLS[0])
  const [colour, setColour] = useState<string>(MARK_COLOURS[0])
  const canvas = useRef<HTMLCanvasElement>(null)

  // Loading is asynchronous, so `picture` is set in a later render. When the PNG changes, the old
  // picture stays until the new one has loaded, and the strokes are kept.
  useEffect(() => {
    const image = new Image()
    image.addEventListener('load', () => setPicture(image))
    image.src = `data:image/png;base64,${pngBase64}`
  }, [pngBase64])
  // The render that first has a picture also mounts the canvas. Effects run after that, so the ref
  // is filled by the time this paints.
  useEffect(() => {
    const context = canvas.current?.getContext('2d')
    if (!context || !picture) return
    // The picture goes first and covers what the last pass drew. Without it, undone strokes would
    // stay visible.
    context.drawImage(picture, 0, 0)
    for (const stroke of running ? [...strokes, running] : strokes) drawStroke(context, stroke)
  }, [picture, strokes, running])

  // Turns window coordinates into canvas pixels, as the canvas may be shown smaller than it is.
  // With 1600 pixels shown across 800, the scale is 2, and a pointer 100 from the left edge lands
  // at x = 200.
  const locate = ({ clientX, clientY }: PointerEvent): Point | undefined => {
    const { x, y, width, height } = canvas.current!.getBoundingClientRect()
    // A box without an area would mean dividing by zero.
    if (!width || !height) return undefined
    const scale = { x: canvas.current!.width / width, y: canvas.current!.height / height }
    return { x: (clientX - x) * scale.x, y: (clientY - y) * scale.y }
  }
  const begin = (event: PointerEvent<HTMLCanvasElement>) => {
    const point = locate(event)
    if (!point) return
    // Keeps moves and the release coming here when the pointer leaves the canvas, so that a stroke
    // begun here also ends here.
    event.currentTarget.setPointerCapture(event.pointerId)
    // Start and end are the same point at first. The thickness follows the canvas width in its own
    // pixels, so it fits the picture however small it is shown.
    setRunning({ tool, colour, thickness: thicknessFor(canvas.current!.width), points: [point, point] })
  }
  const end = () => {
    // A click without dragging is dropped here, so undo never has to step over a mark that nobody
    // sees.
    if (running && isVisible(running)) setStrokes([...strokes, running])
    setRunning(undefined)
  }

  return (
    <div ref={takeFocus} tabIndex={-1} className="absolute inset-0 z-10 flex flex-col bg-canvas outline-none">
      <div className="flex min-h-11 flex-wrap items-center gap-1 border-b border-border px-3 py-1">
        {MARK_TOOLS.map((name) => (
          <IconButton
            key={name}
            icon={toolLooks[name].icon}
            label={t(toolLooks[name].label)}
            aria-pressed={tool === name}
            className={cn(tool === name && 'bg-fg/10 text-fg')}
            onClick={() => setTool(name)}
          />
        ))}
        <div className="mx-1 flex gap-1">
          {MARK_COLOURS.map((value, index) => (
            <button
              key={value}
              type="button"
              aria-label={t('browser.markColour', { number: index + 1 })}
              aria-pressed={colour === value}
              className="size-5 rounded-full border border-border-strong aria-pressed:outline-2 aria-pressed:outline-offset-1 aria-pressed:outline-fg pointer-coarse:size-11"
              style={{ backgroundColor: value }}
              onClick={() => setColour(value)}
            />
          ))}
        </div>
        <IconButton
          icon={Undo2}
          label={t('browser.markUndo')}
          disabled={strokes.length === 0}
          onClick={() => setStrokes(strokes.slice(0, -1))}
        />
        <IconButton
          icon={Trash2}
          label={t('browser.markClear')}
          disabled={strokes.length === 0}
          onClick={() => setStrokes([])}
        />
        <div className="ml-auto flex gap-2">
          <Button variant="secondary" onClick={onClose}>
            {t('browser.markCancel')}
          </Button>
          <Button
            disabled={!picture || isSaving}
            onClick={() => onSend(canvas.current!.toDataURL('image/png').replace('data:image/png;base64,', ''))}
          >
            {t('browser.markSend')}
          </Button>
        </div>
      </div>
      <div className="flex min-h-0 flex-1 items-start justify-center">
        {picture && (
          <canvas
            ref={canvas}
            width={picture.naturalWidth}
            height={picture.naturalHeight}
            className="max-h-full max-w-full cursor-crosshair touch-none"
            onPointerDown={begin}
            onPointerMove={(event) => {
              // Without a running stroke this stays undefined, so moving over the canvas with no
              // press draws nothing.
              const point = running && locate(event)
              if (point) setRunning(extendStroke(running, point))
            }}
            onPointerUp={end}
            onPointerCancel={end}
          />
        )}
      </div>
    </div>
  )
}
