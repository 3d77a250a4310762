import { createLucideIcon } from 'lucide-react'

/** Filled, since an empty square is a checkbox to people. */
export const StopIcon = createLucideIcon('stop', [
  ['rect', { width: 14, height: 14, x: 5, y: 5, rx: 2, fill: 'currentColor', key: 'square' }],
])
