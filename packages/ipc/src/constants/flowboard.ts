/** How a box can look, in the order in which the shapes are offered. */
export const FLOWBOARD_SHAPE_ORDER = [
  'rectangle',
  'rounded',
  'ellipse',
  'diamond',
  'hexagon',
  'document',
  'cloud',
  'text',
] as const

/** How large a box is that has no size of its own. */
export const FLOWBOARD_SHAPES = {
  rectangle: { defaultWidth: 160, defaultHeight: 60 },
  rounded: { defaultWidth: 160, defaultHeight: 60 },
  ellipse: { defaultWidth: 160, defaultHeight: 80 },
  diamond: { defaultWidth: 160, defaultHeight: 100 },
  hexagon: { defaultWidth: 160, defaultHeight: 80 },
  document: { defaultWidth: 160, defaultHeight: 80 },
  cloud: { defaultWidth: 180, defaultHeight: 110 },
  text: { defaultWidth: 160, defaultHeight: 40 },
} as const satisfies Record<
  (typeof FLOWBOARD_SHAPE_ORDER)[number],
  { readonly defaultWidth: number; readonly defaultHeight: number }
>

export const FLOWBOARD_SIDES = ['top', 'right', 'bottom', 'left'] as const

/** The paths of a line, by the canvas's names for them. "default" is a curve. */
export const FLOWBOARD_ROUTINGS = ['smoothstep', 'straight', 'step', 'default'] as const

/** What a line ends in. */
export const FLOWBOARD_MARKERS = ['none', 'arrow', 'arrowclosed'] as const
