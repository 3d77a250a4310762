import type { ReactNode } from 'react'
import type { ChannelAnswers } from '../../../../test/support/bridge.ts'

/** What a `*.gallery.tsx` file exports as its default: one component in every state that people can meet. */
export interface Gallery {
  title: string
  examples: Record<string, ReactNode>
  /** What the main process answers to these components. */
  answers?: ChannelAnswers
}
