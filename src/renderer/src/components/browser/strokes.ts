/**
 * Turns drags on a picture into marks. A stroke is plain data: extendStroke returns a new one for
 * each point, isVisible tells whether it spans enough to be seen, and drawStroke paints it from
 * its points. Free strokes keep their whole path, while the other tools need two points, the start
 * and the latest.
 */
export interface Point {
  x: number
  y: number
}

export const MARK_TOOLS = ['rectangle', 'ellipse', 'arrow', 'free'] as const
export type MarkTool = (typeof MARK_TOOLS)[number]

/** They stand out on any page, in any theme. */
export const MARK_COLOURS = ['#ef4444', '#f97316', '#facc15', '#22c55e', '#3b82f6', '#ec4899'] as const

export interface Stroke {
  tool: MarkTool
  colour: string
  thickness: number
  /** In pixels of the picture. */
  points: readonly Point[]
}

/** A line that is thin on a large picture would vanish where that is shown smaller. */
export const thicknessFor = (width: number): number => Math.max(3, Math.round(width / 400))

/**
 * Expects a stroke that already has its first point. A rectangle begun at (10, 10) and dragged
 * through (20, 15) to (40, 30) ends with the first and the last of these.
 */
export function extendStroke(stroke: Stroke, point: Point): Stroke {
  const [first] = stroke.points
  return { ...stroke, points: stroke.tool === 'free' ? [...stroke.points, point] : [first!, point] }
}

/** A click without dragging leaves nothing that could be seen. */
export function isVisible({ points }: Stroke): boolean {
  return distance(points[0]!, points.at(-1)!) >= 3
}

export function drawStroke(context: CanvasRenderingContext2D, { tool, colour, thickness, points }: Stroke): void {
  const [from, to] = [points[0], points.at(-1)]
  if (!from || !to) return
  Object.assign(context, {
    strokeStyle: colour,
    fillStyle: colour,
    lineWidth: thickness,
    lineCap: 'round',
    lineJoin: 'round',
  })
  context.beginPath()
  const [width, height] = [to.x - from.x, to.y - from.y]
  switch (tool) {
    case 'free':
      // The first lineTo of an empty path sets the starting point, so no moveTo is needed.
      for (const { x, y } of points) context.lineTo(x, y)
      break
    case 'rectangle':
      context.rect(from.x, from.y, width, height)
      break
    case 'ellipse': {
      // A drag to the left or up makes width or height negative, and ellipse throws on a negative
      // radius. From (50, 40) to (10, 20) the radii are 20 and 10 around (30, 30).
      const radii = [Math.abs(width) / 2, Math.abs(height) / 2] as const
      context.ellipse(from.x + width / 2, from.y + height / 2, ...radii, 0, 0, 2 * Math.PI)
      break
    }
    case 'arrow':
      if (distance(from, to) < 1) return
      context.moveTo(from.x, from.y)
      context.lineTo(to.x, to.y)
      context.stroke()
      drawHead(context, from, to, Math.max(4 * thickness, 12))
      // The head has replaced the shaft as the current path, so going on to the stroke below would
      // outline it.
      return
  }
  context.stroke()
}

function drawHead(context: CanvasRenderingContext2D, from: Point, to: Point, size: number): void {
  const angle = Math.atan2(to.y - from.y, to.x - from.x)
  context.beginPath()
  context.moveTo(to.x, to.y)
  for (const side of [-1, 1]) {
    // The edges lie 30 degrees to either side of the shaft. For an arrow pointing right to (100,
    // 50) with size 12, the back corners are about (89.6, 56) and (89.6, 44).
    const edge = angle + (side * Math.PI) / 6
    context.lineTo(to.x - size * Math.cos(edge), to.y - size * Math.sin(edge))
  }
  context.fill()
}

function distance(a: Point, b: Point): number {
  return Math.hypot(b.x - a.x, b.y - a.y)
}
