/*
 * Draws the outline of a flowboard box as an SVG that fills its parent. An ellipse has an element
 * of its own; for other shapes a function from `PATHS` turns width and height into path data, with
 * a rectangle for names not found there.
 */
import type { FlowboardNodeData } from '@loomdesk/ipc/areas/flowboard'

interface BoxShapeProps extends Pick<FlowboardNodeData, 'shape' | 'fill' | 'stroke'> {
  width: number
  height: number
}

/** The outline of a box. One that only another version knows is drawn as a rectangle. */
export function BoxShape({ shape, fill, stroke, width, height }: BoxShapeProps) {
  // A text box without colours has no outline at all. With a stroke alone it gets the fill `none`,
  // while other shapes leave a missing fill to the styles around them.
  if (shape === 'text' && !fill && !stroke) return null
  const style = { fill: fill ?? (shape === 'text' ? 'none' : undefined), stroke }
  return (
    <svg aria-hidden className="board-shape absolute inset-0 size-full overflow-visible" style={style}>
      {shape === 'ellipse' ? (
        <ellipse cx={width / 2} cy={height / 2} rx={width / 2} ry={height / 2} />
      ) : (
        <path d={(PATHS[shape] ?? drawRectangle)(width, height)} />
      )}
    </svg>
  )
}

const drawRectangle = (w: number, h: number, radius = 3) => {
  // Limits the radius to half the shorter side, so that opposite corners cannot overlap: a rounded
  // box of 40 by 20 gets 10 instead of 14.
  const r = Math.min(radius, w / 2, h / 2)
  return `M${r} 0H${w - r}a${r} ${r} 0 0 1 ${r} ${r}V${h - r}a${r} ${r} 0 0 1 ${-r} ${r}H${r}a${r} ${r} 0 0 1 ${-r} ${-r}V${r}a${r} ${r} 0 0 1 ${r} ${-r}Z`
}

const PATHS: Readonly<Record<string, (w: number, h: number) => string>> = {
  rounded: (w, h) => drawRectangle(w, h, 14),
  diamond: (w, h) => `M${w / 2} 0 ${w} ${h / 2} ${w / 2} ${h} 0 ${h / 2}Z`,
  hexagon(w, h) {
    // The slanted ends take a fifth of the width, but at most half the height: 100 by 60 gives 20,
    // and 200 by 60 gives 30.
    const cut = Math.min(h / 2, w / 5)
    return `M${cut} 0H${w - cut}L${w} ${h / 2} ${w - cut} ${h}H${cut}L0 ${h / 2}Z`
  },
  document(w, h) {
    // The edge swings by half a `wave` step of its control points and so ends exactly at the
    // bottom. With a height of 30, `wave` is 5: the edge starts at 25, rises to 20 on the right
    // and sinks to 30 on the left.
    const wave = Math.min(10, h / 6)
    return `M0 0H${w}V${h - wave}Q${w * 0.75} ${h - 3 * wave} ${w / 2} ${h - wave}T0 ${h - wave}Z`
  },
  // All points are shares of the width and height, so the cloud stretches with its box. Its lowest
  // bulge reaches about 1.01 times the height, which shows only because the SVG lets its overflow
  // be seen.
  cloud: (w, h) =>
    `M${0.22 * w} ${0.92 * h}C${0.02 * w} ${0.92 * h} ${-0.06 * w} ${0.55 * h} ${0.12 * w} ${0.45 * h}` +
    `C${0.08 * w} ${0.15 * h} ${0.3 * w} ${0.06 * h} ${0.4 * w} ${0.2 * h}` +
    `C${0.5 * w} ${-0.08 * h} ${0.78 * w} ${-0.02 * h} ${0.8 * w} ${0.28 * h}` +
    `C${1.02 * w} ${0.28 * h} ${1.08 * w} ${0.68 * h} ${0.9 * w} ${0.78 * h}` +
    `C${0.88 * w} ${0.95 * h} ${0.74 * w} ${1.02 * h} ${0.64 * w} ${0.92 * h}` +
    `C${0.54 * w} ${1.04 * h} ${0.32 * w} ${1.04 * h} ${0.22 * w} ${0.92 * h}Z`,
}
