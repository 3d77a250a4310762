import type { ReactNode } from 'react'

/** What a `*.gallery.tsx` file exports as its default: one component in every state that people can meet. */
export interface Gallery {
  title: string
  examples: Record<string, ReactNode>
}
