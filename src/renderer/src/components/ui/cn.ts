import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

// The names that styles/index.css adds: without them a text size would be taken for a colour.
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['meta', 'secondary', 'interface', 'conversation', 'title', 'page', 'code', 'field'],
      spacing: ['control', 'control-sm', 'control-lg'],
      radius: ['control', 'block', 'dialog'],
      shadow: ['float'],
    },
  },
})

/** Joins class names; of two utilities for the same property the later one wins. */
export function cn(...parts: ClassValue[]): string {
  return merge(clsx(parts))
}
