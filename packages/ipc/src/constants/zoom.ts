/** How many window pixels a CSS pixel may measure, and how far one step of a control goes. */
export const UI_ZOOM = { min: 0.75, max: 1.5, step: 0.05 }

/** The nearest size that the interface can have. */
export function clampUiZoom(factor: number): number {
  return Math.round(Math.min(UI_ZOOM.max, Math.max(UI_ZOOM.min, factor)) * 100) / 100
}
